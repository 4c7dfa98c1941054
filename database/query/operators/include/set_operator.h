// UNION, EXCEPT and INTERSECT of two inputs whose rows are records of the same layout.
#pragma once

#include "order_operators.h"
#include "query_terms.h"

namespace krv {

// UNION ALL gives the rows of the left input and then those of the right one. All others come in
// the order of their columns. Nulls are equal here.
class TKRVAOUnion final : public TKRVAO {
 public:
  // With `all`, duplicates are kept: of EXCEPT and INTERSECT, those of the left input.
  TKRVAOUnion(Ptr left, Ptr right, TKRVSetOperation operation, bool all, bool useFiles);

  void Bind(const TKRVScope& outer) override;
  void First() override;
  bool KeepsRecords() const override { return !isStreamed_; }
  void ListOrigins(const TKRVColumn& column, std::vector<TTableColumn>& origins) override;

 protected:
  bool MakeRow() override;

 private:
  void Collect();

  const Ptr left_, right_;
  const TKRVSetOperation operation_;
  const bool all_;
  const bool isStreamed_;  // nothing has to be kept
  const bool useFiles_;
  bool isRight_ = false;  // the rows of the right input are being streamed
  std::vector<TSortColumn> columns_;
  TRowStore store_;
  size_t next_ = 0;
};

}  // namespace krv
