import { Heart } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import { ThingDialog } from "../thing-dialog.tsx";
import { catalogue } from "./catalogue.ts";
import type { Opened, ThingKind } from "./kind.ts";

const how: Opened = {
  key: "apple health",
  draw: ({ onClose }) => (
    <ThingDialog title="Apple Health" isBusy={false} onClose={onClose}>
      <p className="text-small text-secondary">{t("connections:atHome.appleHealth")}</p>
    </ThingDialog>
  ),
};

/** It comes from a phone, which only has to be told so. */
export const appleHealthAtHome: ThingKind = {
  lists: [catalogue],
  offer: (home) =>
    home.of(catalogue)?.entries.length
      ? {
          key: "apple_health",
          icon: Heart,
          name: "Apple Health",
          detail: t("connections:atHome.offer.appleHealth"),
          opens: how,
        }
      : undefined,
};
