import { useEffect, useRef, useState } from "react";
import type { Region } from "#shared/cloud-protocol.ts";
import { storage } from "#src/utils/storage/index.ts";

const AUTH_AGREEMENT_STORAGE_KEYS: Record<Region, string> = {
  CN: "morvane_auth_agreement_cn",
  Global: "morvane_auth_agreement_global",
};

export type LoginConsent = ReturnType<typeof useDesktopLoginConsent>;

/** Whether the user agreed to the region's terms, and the question where that is needed first. */
export function useDesktopLoginConsent(region: Region) {
  const key = AUTH_AGREEMENT_STORAGE_KEYS[region];
  const [termsChecked, setTermsChecked] = useState(() => storage.getString(key) === "1");
  const [dialogOpen, setDialogOpen] = useState(false);
  const pending = useRef<PromiseWithResolvers<boolean>>(undefined);

  const settle = (agreed: boolean) => {
    pending.current?.resolve(agreed);
    pending.current = undefined;
    setDialogOpen(false);
  };
  // Whoever still waits when the card goes doesn't act any more.
  useEffect(() => () => pending.current?.resolve(false), []);

  const changeTerms = (checked: boolean) => {
    setTermsChecked(checked);
    // Without room the next sign-in asks again.
    storage.keep(key, checked ? "1" : undefined);
  };
  return {
    termsChecked,
    dialogOpen,
    changeTerms,
    accept: () => {
      changeTerms(true);
      settle(true);
    },
    dismiss: () => settle(false),
    /** Answers at once when the terms are accepted. */
    requestConsent: (): Promise<boolean> => {
      if (termsChecked) return Promise.resolve(true);
      pending.current ??= Promise.withResolvers();
      setDialogOpen(true);
      return pending.current.promise;
    },
  };
}
