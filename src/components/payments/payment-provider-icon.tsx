import { CreditCard, Wallet } from "lucide-react";
import type { Provider } from "#src/services/payments/provider-pages.ts";

/** Its name always stands beside it. */
export const PaymentProviderIcon = ({ provider }: { provider: Provider }) =>
  provider === "stripe" ? <CreditCard aria-hidden /> : <Wallet aria-hidden />;
