// A port that draws on several ports at once: every operation goes to each member through its
// procs, to the newest first. An error that a member returns is thrown, and the older members don't
// get the call. Plates, comments and callback data stay with this port.
#pragma once

#include "olm_port_client.h"
#include "port.h"

namespace olm {

class MultiPlexPort : public BasePort {
 public:
  static Ref<MultiPlexPort> Make();  // without members

  bool AppendPort(COLMPort port);       // false when this port would come to contain itself
  bool RemovePort(ZEVContainer* port);  // the newest member of that handle; false without one

  uint32_t PortOptions(int32_t request, uint32_t bits) override;  // answers for the oldest member
  uint32_t GetPortOptions() const override;

 protected:
  MultiPlexPort() : BasePort(PortType::MultiPlex, nullptr) {}

  template <auto Method, typename... Arguments>
  void Forward(Arguments... arguments) const;

 private:
  bool IsReachedFrom(ZEVContainer* port) const;

  Vector<COLMPort> members_;  // the oldest first
};

}  // namespace olm
