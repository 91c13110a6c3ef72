import { normalizeCreditAmounts } from "#src/services/billing/amounts.ts";
import { type Row, timeOf } from "../row.ts";

const items = Array.from({ length: 20_000 }, (_, id) => ({
  id,
  kind: "usage",
  amount: -3,
  amount_milli: String(-3000 - (id % 997)),
  balance_after: 900,
  balance_after_milli: String(900_000 - id),
  created_at: "2026-12-08T07:00:12.000Z",
  detail: { model: "pro", request: `req_${id}`, amount: 3, amount_milli: "3000", tokens: [1200, 340] },
}));
const json = JSON.stringify({ items, has_more: false });

export default {
  name: "Reading 20,000 entries of the credit ledger exactly, beside parsing them",
  unit: "ms",
  reference: "JSON.parse",
  goal: { ratio: 6 },
  rounds: 15,
  prepare: () => ({
    ours: () => timeOf(() => normalizeCreditAmounts(JSON.parse(json))),
    reference: () => timeOf(() => void JSON.parse(json)),
  }),
} satisfies Row;
