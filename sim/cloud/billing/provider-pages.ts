import type { Cloud } from "../cloud.ts";
import type { OutsideParty } from "../outside/parties.ts";
import { simplePage } from "../choice-page.ts";

const CARDS = [
  { brand: "mastercard", last4: "4444" },
  { brand: "visa", last4: "1881" },
];

/** Addresses end with the number of what is paid there. */
const orderAt = ({ pathname }: URL, { purchases }: Cloud) =>
  purchases.all.find(({ id }) => pathname.endsWith(`/${id}`));
const setupAt = ({ pathname }: URL) => /\/setup\/([^/]+)\/([^/]+)$/.exec(pathname);

const money = (amount: number, currency: string) => {
  const format = new Intl.NumberFormat("en", { style: "currency", currency });
  return format.format(amount / 10 ** (format.resolvedOptions().maximumFractionDigits ?? 2));
};

const isPaidHere = (name: string, at: string[]): OutsideParty => ({
  name,
  at,
  page: ({ address, cloud }) => {
    const text = `This page stands in for ${address.host}. Nothing costs anything.`;
    if (setupAt(address)) {
      const choices = CARDS.map(({ brand, last4 }, index) => ({ label: `Use ${brand} ${last4}`, as: String(index) }));
      return { title: "Another card", text, choices, cancel: "Keep the card" };
    }
    const order = orderAt(address, cloud);
    if (order?.state !== "pending") return { title: "Nothing to pay here", text, choices: [], cancel: "Close" };
    return {
      title: `Pay with ${name}`,
      text,
      choices: [
        { label: `Pay ${money(order.amount, order.currency)}`, as: "now" },
        { label: "Pay, and it is delivered a minute later", as: "late" },
        { label: "Pay, and it can’t be delivered", as: "never" },
        { label: "The payment is refused", as: "refused" },
      ],
      cancel: "Don’t pay",
    };
  },
  settle: ({ address, as, cloud }) => {
    const said = (title: string) => simplePage({ lang: "en", title, text: "You can close this page." });
    const [, owner, session] = setupAt(address) ?? [];
    const card = CARDS[Number(as)];
    if (owner) {
      if (!as || !card) return said("The card stays");
      cloud.billing.bookOf(owner).card = { ...card, session: session ?? "" };
      return said("The card is saved");
    }
    const order = orderAt(address, cloud);
    if (order?.state !== "pending" || !as) return said("Nothing was paid");
    if (as === "refused") {
      order.state = "failed";
      return said("The payment was refused");
    }
    cloud.purchases.pay(order, as === "late" || as === "never" ? as : "now");
    return said("Thank you");
  },
});

export const paymentParties: readonly OutsideParty[] = [
  isPaidHere("Stripe", ["checkout.stripe.com", "invoice.stripe.com"]),
  isPaidHere("PayPal", ["www.paypal.com", "www.sandbox.paypal.com"]),
];
