import { Tv } from "lucide-react";
import { useState } from "react";
import { TVDisplayModal } from "#src/components/preview/tv/tv-display-modal.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t, useTranslation } from "#src/i18n/connections.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import type { TVTarget } from "#src/services/local-server/domains/tv-display.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { SHOWN_WHEN_WANTED } from "../../service-row.tsx";
import type { Around, Opened, ThingKind } from "./kind.ts";

export const screens = {
  name: "screens",
  load: (client: LocalServerClient) => client.listTVTargets(),
};

const search: Opened = {
  key: "screens",
  draw: ({ client, home, onClose }) => {
    const refresh = () => void home.refresh(screens);
    const close = () => {
      refresh();
      onClose();
    };
    const title = t("connections:atHome.find.screens");
    return <TVDisplayModal open client={client} title={title} onClose={close} onConnected={refresh} />;
  },
};

export const screensAtHome: ThingKind = {
  lists: [screens],
  rows: (home) =>
    (home.of(screens) ?? []).map((screen) => ({
      key: `screen ${screen.target_id}`,
      icon: Tv,
      name: screen.display_name,
      detail: t("connections:home.kind.tv"),
      beside: (around) => <ScreenSwitch screen={screen} {...around} />,
    })),
  offerFor: ({ setup_kind, connector_key: key }) =>
    setup_kind === "tv_display_settings"
      ? {
          key,
          icon: Tv,
          name: t("connections:home.kind.tv"),
          detail: t("connections:atHome.offer.tv"),
          opens: search,
        }
      : undefined,
  // Whoever looks for cameras finds them, too.
  askedFor: ({ types }) => (types.includes("tv") && !types.includes("camera") ? search : undefined),
};

function ScreenSwitch({ screen, client, home }: Pick<Around, "client" | "home"> & { screen: TVTarget }) {
  const { t } = useTranslation(["connections", "common"]);
  const [isBusy, setBusy] = useState(false);
  const isConnected = screen.connection_state === "connected";
  const change = async () => {
    setBusy(true);
    try {
      await switchScreen(client, screen.target_id, !isConnected);
    } catch (cause) {
      notify.error(changeFailureText(cause, t("home.notConnected")), { cause });
    }
    await home.refresh(screens);
    setBusy(false);
  };
  const label = t(isConnected ? "atHome.disconnect" : "atHome.connect");
  return (
    <Button
      variant="outline"
      size="sm"
      className={cn(!isConnected && SHOWN_WHEN_WANTED)}
      busy={isBusy}
      aria-label={t("common:actionOn", { action: label, name: screen.display_name })}
      onClick={() => void change()}
    >
      {label}
    </Button>
  );
}
