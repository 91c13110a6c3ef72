/** Told to the window when the user's credits may be other than they were. */
export const CREDIT_BALANCE_CHANGED_EVENT = "morvane:credit-balance-changed";
