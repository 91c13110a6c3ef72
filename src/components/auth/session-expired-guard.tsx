import { useState } from "react";
import { laterModule } from "#src/hooks/later-module.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";

const useDialog = laterModule(() => import("./session-expired-dialog.tsx"));

/** Stops the page when its session has ended, found by whatever request came first, and leads to signing in. */
export function SessionExpiredGuard() {
  const expired = useAuthStore(({ sessionExpired }) => sessionExpired);
  const [isNeeded, setNeeded] = useState(expired);
  if (expired && !isNeeded) setNeeded(true);
  return isNeeded && <Dialog open={expired} />;
}

function Dialog({ open }: { open: boolean }) {
  const dialog = useDialog();
  return dialog && <dialog.SessionExpiredDialog open={open} />;
}
