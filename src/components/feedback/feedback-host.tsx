import { useState } from "react";
import { laterComponent } from "#src/hooks/later-module.ts";
import { useFeedbackDialog } from "./open-feedback.ts";

const FeedbackDialog = laterComponent(async () => (await import("./feedback-dialog.tsx")).FeedbackDialog);

/** The dialog comes with its first use. */
export function FeedbackHost() {
  const open = useFeedbackDialog((state) => state.open);
  const [wasOpen, setWasOpen] = useState(open);
  if (open && !wasOpen) setWasOpen(true);
  return wasOpen && <FeedbackDialog />;
}
