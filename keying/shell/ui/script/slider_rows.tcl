# The rows of the slider banks. A row is named after the control that it sets, except for those
# in `rowControl`. Its entries in the history and its default come from the array `control`.

array set rowControl {
    MonoOuterShrink OuterShrink      MonoOverlayAlpha OverlayAlpha  MonoKernelRadius KernelRadius
    ClassicBackingColor BackingColor MonoBackingColor BackingColor  MonoOverlayRGB OverlayRGB
}

# Controls of three values that the library keeps as red, green, blue. It keeps all others in role
# order: the two other channels, then that of the backing.
set rgbControls {Black Gamma Level ShadowTint}

# row, range, label picture, the pictures at the two ends of the track, tooltip
set sliderRows {
    MonoOuterShrink     {0 21}       SLOverlaySize  {Less More}     "Grow or shrink Screen Overlay"
    MonoRotoGloss       {0 1000}     SL3Subject     {Less More}     "Adjust Screen Overlay subject area"
    MonoRotoDensity     {0 1000}     SL3Screen      {Less More}     "Adjust Screen Overlay in screen area"
    MonoOverlayAlpha    {0 255}      SLOverlayAlpha {Clear Solid}   "Adjust opacity of overlay"

    Tolerance           {-100 100}   SL3Tolerance   {Less More}     "Adjust RGB color ranges for Screen Overlay"
    OuterShrink         {0 21}       SLOverlaySize  {Less More}     "Grow or shrink Screen Overlay"
    OuterBlackGloss     {-50 50}     SSLDarkGR      {Minus Plus}    "Adjust Screen Overlay in Darks where Green > Red"
    OuterBlackGloss2    {-50 50}     SSLDarkRG      {Minus Plus}    "Adjust Screen Overlay in Darks where Red > Green"
    OuterMatteDensity   {0 1000}     SSLBritGR      {Minus Plus}    "Adjust Screen Overlay in Brights where Green > Red"
    OuterMatteDensity2  {0 1000}     SSLBritRG      {Minus Plus}    "Adjust Screen Overlay in Brights where Red > Green"
    OverlayAlpha        {0 255}      SLOverlayAlpha {Clear Solid}   "Adjust opacity of overlay"

    YCrCbVal            {0 100}      SLLowLuma      {Less More}     "Adjust Correction Amount in Darks"

    Transparency        {0 500}      SLBias         {Less More}     "Bias Blue&Green adjustment"
    Correction          {0 100}      SL3Correction  {Less More}     "Adjust amount of Film Correction"
    FCStrength          {0 100}      SLStrength     {Less More}     "Adjust strength of Film Correction"
    InnerShrink         {0 21}       SLOverlaySize  {Less More}     "Grow or shrink Subject Overlay"
    InnerMatteDensity   {0 1000}     SLBrights      {Minus Plus}    "Adjust Subject Overlay in Brights"
    InnerBlackGloss     {-500 500}   SLDarks        {Minus Plus}    "Adjust Subject Overlay in Darks"

    ClassicBackingColor {0 PixMax}   SL3Backing     {Dark Light}    "Adjust RGB values of backing color"
    ClassicMatteDensity {0 200}      SLBrights      {Clear Solid}   "Adjust opacity in Brights"
    ClassicBlackGloss   {0 100}      SLDarks        {Clear Solid}   "Adjust opacity in Darks"
    ClassicShrink       {0 50}       SLShrink       {Less More}     "Adjust size of matte"
    ClassicBlur         {0 5}        SLBlur         {Sharp Soft}    "Adjust softness of matte"
    ClassicWarmDensity  {0 100}      SLWarm         {Minus Plus}    "Adjust opacity in warm colors"
    ClassicCoolDensity  {0 100}      SLCool         {Minus Plus}    "Adjust opacity in cool colors"

    BackingColor        {0 PixMax}   SL3Backing     {Dark Light}    "Adjust RGB values of backing color"
    MatteDensity        {0 1000}     SLBrights      {Clear Solid}   "Adjust opacity in Brights"
    BlackGloss          {0 500}      SLDarks        {Clear Solid}   "Adjust opacity in Darks"
    KernelRadius        {0 21}       SLKernel       {Less More}     "Reduce dark edges from over-dense matte"
    WarmDensity         {-1000 1000} SLWarm         {Minus Plus}    "Adjust opacity in warm colors"
    CoolDensity         {-1000 1000} SLCool         {Minus Plus}    "Adjust opacity in cool colors"

    MonoGloss           {0 1000}     SL3Subject     {Less More}     "Adjust RGB opacity in subject area"
    MonoDensity         {0 1000}     SL3Screen      {Less More}     "Adjust RGB transparency in screen area"
    MonoKernelRadius    {0 21}       SLKernel       {Less More}     "Reduce dark edges from over-dense matte"
    MonoBackingColor    {0 PixMax}   SL3Backing     {Dark Light}    "Adjust RGB values of backing color"

    Gate1               {-300 300}   SLCool         {1Blu 1Grn}     "Adjust Spill Suppression in Cool Colors"
    Gate2               {-300 300}   SLWarm         {1Prple 1Red}   "Adjust Spill Suppression in Warm Colors"
    GrayBalance         {-50 50}     SLMids         {1Blu 1Ylw}     "Adjust Spill Suppression in Mid-tones"
    WhiteBalance        {50 200}     SLBrights      {1Blu 1Ylw}     "Adjust Spill Suppress in Brights"
    BlackBalance        {-50 50}     SLDarks        {1Blu 1Ylw}     "Adjust Spill Suppression in Darks"
    Reflected           {0 PixMax}   SL3Ambiance    {Dark Light}    "Replace Spill with Ambient Color"
    FlareStrength       {0 100}      SLAmbiance     {Less More}     "Adjust amount of ambiance"
    Veiling             {0 200}      SL3Veiling     {Minus Plus}    "Adjust BG Veiling Color"

    ClassicGate1        {-300 300}   SLCool         {1Blu 1Grn}     "Adjust Spill Suppression in Cool Colors"
    ClassicGate2        {-300 300}   SLWarm         {1Prple 1Red}   "Adjust Spill Suppression in Warm Colors"
    ClassicGrayBalance  {-50 50}     SLMids         {1Blu 1Ylw}     "Adjust Spill Suppression in Mid-tones"
    ClassicWhiteBalance {50 200}     SLBrights      {1Blu 1Ylw}     "Adjust Spill Suppress in Brights"
    ClassicBlackBalance {-50 50}     SLDarks        {1Blu 1Ylw}     "Adjust Spill Suppression in Darks"
    ClassicReflected    {0 PixMax}   SL3Ambiance    {Dark Light}    "Replace Spill with Ambient Color"
    ClassicVeiling      {0 200}      SL3Veiling     {Minus Plus}    "Adjust BG Veiling Color"

    Black               {-100 100}   SL3Darks       {Dark Light}    "Adjust RGB values in Darks"
    Gamma               {-100 100}   SL3Mids        {Dark Light}    "Adjust RGB values in Mid-tones"
    Level               {0 200}      SL3Brights     {Dark Light}    "Adjust RGB values in Brights"
    Hue                 {-300 300}   SLHue          {Minus Plus}    "Adjust Color Content"
    Saturation          {-200 200}   SLSaturation   {Less More}     "Adjust Color Intensity"
    Brightness          {-100 100}   SLBrightness   {Dark Light}    "Adjust Brightness Intensity"

    CleanUp             {0 500}      SLCleanUp      {Less More}     "Reduce noise/imperfections in screen area"
    CUShrink            {0 100}      SLShrink       {Less More}     "Adjust size of Clean-up matte"
    CUBlur              {0 10}       SLBlur         {Sharp Soft}    "Adjust softness of Clean-up matte"
    CUThreshold         {0 PixMax}   SLThreshold    {Minus Plus}    "Establish starting point to apply Clean-up"

    ClassicCleanUp      {0 500}      SLCleanUp      {Less More}     "Reduce noise/imperfections in screen area"
    ClassicCUThreshold  {0 PixMax}   SLThreshold    {Minus Plus}    "Reduce noise/imperfections in screen area"

    ShadowHi            {0 PixMax}   SLHigh         {Minus Plus}    "Adjust maximum permissible shadow value"
    ShadowLo            {0 PixMax}   SLLow          {Minus Plus}    "Restore original density of kept shadows"
    Modulate            {0 1000}     SLDensity      {Minus Plus}    "Lighten or darken shadow"
    ShadowBlur          {0 21}       SLBlur         {Sharp Soft}    "Adjust Sharpness of kept shadows"
    ShadowTint          {0 PixMax}   SL3Tint        {Dark Light}    "Adjust Tint of kept shadows"
}

# What rows show instead on a green backing: label picture and tooltip, or the pictures at the ends.
array set greenLabel {
    OuterBlackGloss    {SSLDarkBR "Adjust Screen Overlay in Darks where Blue > Red"}
    OuterBlackGloss2   {SSLDarkRB "Adjust Screen Overlay in Darks where Red > Blue"}
    OuterMatteDensity  {SSLBritBR "Adjust Screen Overlay in Brights where Blue > Red"}
    OuterMatteDensity2 {SSLBritRB "Adjust Screen Overlay in Brights where Red > Blue"}
}
array set greenEnds {
    Gate1        {1Grn 1Blu}    ClassicGate1        {1Grn 1Blu}
    Gate2        {1Ylw 1Red}    ClassicGate2        {1Ylw 1Red}
    GrayBalance  {1Grn 1Mgnta}  ClassicGrayBalance  {1Grn 1Mgnta}
    BlackBalance {1Grn 1Mgnta}  ClassicBlackBalance {1Grn 1Mgnta}
    WhiteBalance {1Grn 1Mgnta}  ClassicWhiteBalance {1Grn 1Mgnta}
}

# row, label picture, tooltip, the values with their names
set radioRows {
    Islands SLIslands "Include neighboring pixels" {4 Off 6 Coarse 7 Medium 8 Fine}
    CompressionType SLCompression "Choose Type of Chroma Compression"
        {0 compressRGB 1 compress422 2 compress411 3 compress420 100 Undetected}
    WhichSample SLSample "Choose Sample Pixel for extrapolation" {1 Left 2 Right 3 Average}
    ProgressiveInterlaced SLScan "Choose Interlaced or progressive" {0 Progressive 1 Interlaced}
}

# row, the prefix of its tags
set colorRows {OverlayRGB hue  MonoOverlayRGB mhue}
