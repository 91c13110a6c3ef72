import type { How } from "../cloud/billing/purchases.ts";
import type { Steerable } from "../control/control.ts";
import type { PhonePart } from "./parts.ts";

const WAYS: { how: How; label: (amount: string) => string }[] = [
  { how: "now", label: (amount) => `Pay ${amount}` },
  { how: "late", label: () => "Pay, and it is delivered a minute later" },
  { how: "never", label: () => "Pay, and it can’t be delivered" },
  { how: "twice", label: () => "Pay twice" },
  { how: "nothing", label: () => "Don’t pay" },
];

function found(text: string, { clouds }: Steerable) {
  const address = URL.parse(text);
  if (address?.pathname !== "/payment/checkout") return undefined;
  const token = address.hash.replace("#token=", "");
  for (const cloud of clouds) {
    const order = address.origin === cloud.purchases.cashierOrigin && cloud.purchases.byCashier(token);
    if (order) return { cloud, order };
  }
  return { cloud: undefined, order: undefined };
}

/** Pays what a code on the screen asks for. */
export const cashier: PhonePart = {
  name: "Cashier",
  reads: (text, home) => {
    const scanned = found(text, home);
    if (!scanned) return undefined;
    const { order } = scanned;
    if (!order) return { title: "Cashier", text: "This code belongs to no order." };
    if (order.state === "expired" || order.state === "canceled")
      return { title: "Cashier", text: "This order is closed. Nothing can be paid." };
    const format = new Intl.NumberFormat("en", { style: "currency", currency: order.currency });
    const amount = format.format(order.amount / 10 ** (format.resolvedOptions().maximumFractionDigits ?? 2));
    return {
      title: amount,
      text: `Order ${order.no}. Nothing costs anything here.`,
      choices: WAYS.map(({ how, label }) => ({ how, label: label(amount) })),
    };
  },
  answers: (text, how, home) => {
    const { cloud, order } = found(text, home) ?? {};
    const way = WAYS.find((one) => one.how === how);
    if (!cloud || !order || !way || way.how === "nothing") return { title: "Nothing was paid", text: "" };
    try {
      cloud.purchases.pay(order, way.how);
    } catch {
      return { title: "Nothing was paid", text: "The order is closed." };
    }
    cloud.changed();
    return { title: "Paid", text: `Order ${order.no}` };
  },
};
