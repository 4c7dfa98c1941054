"""The look of the editing window: its colours, and the plates, texts and icons of its pictures.

Pixels are either opaque or fully transparent, because Tk draws partly transparent images slowly.
"""

import functools
import io

from PIL import Image, ImageColor, ImageDraw, ImageFont

from icons import icon_mask

# The script gets these as the array `color`.
COLOR = {
    "window": "#9C9990", "panel": "#B7B4AB", "row": "#C9C6BE", "track": "#E2E0DA",
    "field": "#F6F5F1", "edge": "#625F58", "groove": "#85827A", "title": "#45433E",
    "ink": "#1B1A18", "faint": "#5A5852", "chosen": "#38587C", "light": "#FFFFFF",
}

# The faces of a button: the colours of the plate's top and bottom, of its edge, and of the ink.
FACES = {
    "flat": ("#DEDCD5", "#C6C3BA", COLOR["edge"], COLOR["ink"]),
    "up": ("#F7F6F2", "#DFDDD6", COLOR["chosen"], COLOR["ink"]),
    "down": ("#2F4B6B", "#44688F", "#22364D", COLOR["light"]),
    "disa": ("#AAA79E", "#AAA79E", COLOR["groove"], "#77746C"),
}


@functools.cache
def _font(size, bold):
    name = "DejaVuSans-Bold.ttf" if bold else "DejaVuSans.ttf"
    return ImageFont.truetype(name, size, layout_engine=ImageFont.Layout.BASIC)


class Picture:
    """An image being drawn. The drawing methods return the picture, so that calls can be chained."""

    def __init__(self, width, height, fill=(0, 0, 0, 0), ink=COLOR["ink"]):
        self.image = Image.new("RGBA", (width, height), fill)
        self.pen = ImageDraw.Draw(self.image)
        self.width, self.height, self.ink = width, height, ink

    def as_png(self):
        """With a palette where the colours fit into one: Tk decodes that faster."""
        image = self.image
        if counted := image.getcolors(256):
            index = {color: i for i, (_, color) in enumerate(counted)}
            image = Image.new("P", self.image.size)
            image.putdata([index[color] for color in self.image.getdata()])
            image.putpalette([part for color in index for part in color[:3]])
            image.info["transparency"] = bytes(color[3] for color in index)
        png = io.BytesIO()
        image.save(png, "PNG", bits=8)
        return png.getvalue()

    def gradient(self, top, bottom):
        ends = list(zip(ImageColor.getrgb(top), ImageColor.getrgb(bottom)))
        for y in range(self.height):
            shade = tuple(a + (b - a) * y // self.height for a, b in ends)
            self.pen.line((0, y, self.width, y), shade)
        return self

    def bar(self, left, top, right, bottom, fill=None, edge=None):
        """A rectangle that excludes `right` and `bottom`."""
        self.pen.rectangle((left, top, right - 1, bottom - 1), fill, edge)
        return self

    def border(self, edge=COLOR["edge"]):
        return self.bar(0, 0, self.width, self.height, edge=edge)

    def text(self, text, x=None, y=None, align="m", size=11, bold=False, ink=None):
        """Capitals centred on `y`; `align` is l, m or r. Refuses a text that would be cut off."""
        x = self.width // 2 if x is None else x
        y = self.height / 2 if y is None else y
        font = _font(size, bold)
        width = font.getlength(text)
        left = round(x - width * {"l": 0, "m": 0.5, "r": 1}[align])
        if left < 0 or left + width > self.width:
            raise ValueError(f"'{text}' does not fit into {self.width} pixels")
        self.pen.text((left, int(y + size * 0.37 + 0.5)), text, ink or self.ink, font, anchor="ls")
        return self

    def icon(self, name, x=None, y=None, size=16, ink=None):
        """An icon by its top left corner; centred where a coordinate is left out."""
        x = (self.width - size) // 2 if x is None else x
        y = (self.height - size) // 2 if y is None else y
        self.pen.bitmap((x, y), icon_mask(name, size), ink or self.ink)
        return self


def plate(width, height, face):
    """The blank face of a button, with clipped corners."""
    top, bottom, edge, ink = FACES[face]
    picture = Picture(width, height, ink=ink).gradient(top, bottom).border(edge)
    picture.pen.point([(x, y) for x in (0, width - 1) for y in (0, height - 1)], (0, 0, 0, 0))
    return picture
