import { useState } from "react";
import { ProviderCheckoutDialog, type ProviderPurchase } from "./provider-checkout-dialog.tsx";
import { QuotedDialog, type QuotedPurchase } from "./quoted-dialog.tsx";
import { ScanCheckoutDialog, type ScanPurchase } from "./scan-checkout-dialog.tsx";
import { UpgradeDialog, type UpgradePurchase } from "./upgrade-dialog.tsx";

/** Something to buy, by the way in which it is paid. */
export type Purchase =
  | ({ way: "scan" } & ScanPurchase)
  | ({ way: "provider" } & ProviderPurchase)
  | ({ way: "quoted" } & QuotedPurchase)
  | ({ way: "upgrade" } & UpgradePurchase);

type DialogProps = {
  /** Each new object is a new purchase. */
  purchase: Purchase | undefined;
  onClose: () => void;
  /** It is paid and there. */
  onDone: () => void;
};

export function PurchaseDialog({ purchase, onClose, onDone }: DialogProps) {
  // The last one stays drawn while its dialog closes.
  const [held, setHeld] = useState({ purchase, number: 0 });
  if (purchase && purchase !== held.purchase) setHeld(({ number }) => ({ purchase, number: number + 1 }));
  const { purchase: shown, number } = held;
  const dialog = { open: purchase !== undefined, onClose };
  if (shown?.way === "scan")
    return <ScanCheckoutDialog key={number} purchase={shown} {...dialog} onComplete={onDone} />;
  if (shown?.way === "provider")
    return <ProviderCheckoutDialog key={number} purchase={shown} {...dialog} onPaid={onDone} />;
  if (shown?.way === "quoted") return <QuotedDialog key={number} purchase={shown} {...dialog} onPaid={onDone} />;
  if (shown?.way === "upgrade") return <UpgradeDialog key={number} purchase={shown} {...dialog} onPaid={onDone} />;
  return null;
}
