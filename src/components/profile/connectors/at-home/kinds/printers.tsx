import { Printer } from "lucide-react";
import { t } from "#src/i18n/connections.ts";
import type { HardwarePrinter3D, LocalServerClient } from "#src/services/local-server/index.ts";
import { PRINTER_KINDS, PrinterDialog } from "../printer-dialog.tsx";
import type { Opened, ThingKind } from "./kind.ts";
import { stateOf } from "./trouble.ts";

const printers = {
  name: "printers",
  load: (client: LocalServerClient) => client.listHardwarePrinter3D(),
};

const brandOf = (provider: string): string =>
  Object.hasOwn(PRINTER_KINDS, provider) ? PRINTER_KINDS[provider as keyof typeof PRINTER_KINDS].label : "";

const dialog = (printer?: HardwarePrinter3D): Opened => ({
  key: `printer ${printer?.printer_id ?? ""}`,
  draw: ({ client, agent, origin, home, onClose }) => {
    const others = (home.of(printers) ?? []).filter((one) => one.printer_id !== printer?.printer_id);
    return (
      <PrinterDialog
        {...{ client, agent, origin, printer, onClose }}
        others={others}
        onChanged={() => void home.refresh(printers)}
      />
    );
  },
});

export const printersAtHome: ThingKind = {
  lists: [printers],
  rows: (home) =>
    (home.of(printers) ?? []).map((printer) => ({
      key: `printer ${printer.printer_id}`,
      icon: Printer,
      name: printer.name,
      detail: [t("connections:home.kind.printer3d"), brandOf(printer.provider)].filter(Boolean).join(" · "),
      agentsMay: "printers",
      ...stateOf(printer),
      opens: dialog(printer),
    })),
  offerFor: ({ setup_kind, connector_key: key }) =>
    setup_kind === "printer3d_settings"
      ? {
          key,
          icon: Printer,
          name: t("connections:home.kind.printer3d"),
          detail: t("connections:atHome.offer.printer3d"),
          opens: dialog(),
        }
      : undefined,
  askedFor: ({ types }) => (types.includes("printer3d") ? dialog() : undefined),
};
