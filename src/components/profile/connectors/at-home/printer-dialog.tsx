import { useId, useState } from "react";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { unlessMissing } from "#src/services/hardware/camera-watches.ts";
import { switchPrinter } from "#src/services/hardware/switches.ts";
import type { HardwarePrinter3D, LocalServerClient } from "#src/services/local-server/index.ts";
import { ChoiceField } from "../own/form-fields.tsx";
import { giveToOrigin, type Place } from "./origin.ts";
import { ThingDialog, useTrouble } from "./thing-dialog.tsx";
import { type FieldSpec, PermissionRow, ThingFields } from "./thing-fields.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { stepTrouble, useStep } from "./use-step.ts";
import { asText, useThingForm } from "./use-thing-form.ts";

type FieldName = "name" | "host" | "port" | "serial" | "access_code" | "api_key";

/** The kinds of printers, and how the device talks with a new one. */
export const PRINTER_KINDS = {
  bambu: { label: "Bambu Lab", port: "8883", transport: "mqtts" },
  moonraker: { label: "Klipper (Moonraker)", port: "7125", transport: "http" },
  octoprint: { label: "OctoPrint", port: "5000", transport: "http" },
  prusalink: { label: "PrusaLink", port: "80", transport: "http" },
} as const;
type PrinterKind = keyof typeof PRINTER_KINDS;
const OPTIONS = Object.entries(PRINTER_KINDS).map(([value, { label }]) => ({ value: value as PrinterKind, label }));
const kindOf = (provider = ""): PrinterKind =>
  Object.hasOwn(PRINTER_KINDS, provider) ? (provider as PrinterKind) : "prusalink";

/** Some are known by a number, the others by where they answer. */
const isSamePrinter = (one: HardwarePrinter3D, { host, port, serial }: Record<FieldName, string>): boolean =>
  serial.trim()
    ? asText(one["serial"]) === serial.trim()
    : asText(one["host"]) === host.trim() && asText(one["port"]) === port.trim();

type Props = Place & {
  client: LocalServerClient;
  printer?: HardwarePrinter3D | undefined;
  others: readonly HardwarePrinter3D[];
  onChanged: () => void;
  onClose: () => void;
};

/** Many printers know no encryption, and their key goes over the network for all to read: the user decides. */
const TRANSPORTS = [
  { value: "http", label: "HTTP" },
  { value: "https", label: "HTTPS" },
] as const;

/** A 3D printer is signed in to, switched on, and opened to agents. */
export function PrinterDialog({ client, printer, others, onChanged, onClose, ...place }: Props) {
  const { t } = useTranslation("connections");
  const trouble = useTrouble();
  const { agent } = place;
  const access = useAgentAccess(client, "printers", agent?.id);
  const { busy, failure, run } = useStep<"test" | "enable" | "access" | "remove">();
  const [known, setKnown] = useState(printer);
  const [id] = useState(() => printer?.printer_id ?? `printer-${crypto.randomUUID()}`);
  const [kind, setKind] = useState(() => (printer ? kindOf(printer.provider) : "bambu"));
  const [isGiven, setGiven] = useState(false);
  const [web, setWeb] = useState<"http" | "https">(printer?.["transport"] === "https" ? "https" : "http");
  const [isPlainAllowed, setPlainAllowed] = useState(printer?.["allow_insecure_http"] === true);
  const [isPlainMissing, setPlainMissing] = useState(false);
  /** Under this name the device has the same printer already. */
  const [twin, setTwin] = useState<string>();
  const plainFault = useId();
  const transport = kind === "bambu" ? PRINTER_KINDS.bambu.transport : web;
  // What works already is only changed.
  const works = known !== undefined && known.status !== "connection_failed" && failure?.of !== "test";
  const isPlain = transport === "http";
  const fields: FieldSpec<FieldName>[] = [
    { name: "name", label: t("atHome.fields.name") },
    { name: "host", label: t("atHome.fields.host"), isHalf: true },
    { name: "port", label: t("atHome.fields.port"), isHalf: true },
    ...(kind === "bambu"
      ? ([
          { name: "serial", label: t("atHome.fields.serial"), isHalf: true },
          { name: "access_code", label: t("atHome.fields.accessCode"), isSecret: true, isHalf: true },
        ] as const)
      : kind === "moonraker"
        ? []
        : ([{ name: "api_key", label: t("atHome.fields.apiKey"), isSecret: true }] as const)),
  ];
  const form = useThingForm(fields, () => ({
    name: printer?.name ?? "",
    host: asText(printer?.["host"]),
    port: asText(printer?.["port"]) || PRINTER_KINDS[kind].port,
    serial: asText(printer?.["serial"]),
    access_code: "",
    api_key: "",
  }));

  const test = () => {
    const whole = form.whole();
    setPlainMissing(isPlain && !isPlainAllowed);
    if (!whole || (isPlain && !isPlainAllowed)) return;
    const same = others.find((one) => isSamePrinter(one, whole));
    setTwin(same?.name);
    if (same) return;
    void run("test", async (isCurrent) => {
      try {
        const fingerprint = known?.["tls_fingerprint"];
        const { printer: tested } = await client.testHardwarePrinter3DDraft({
          printer_id: id,
          name: whole.name.trim(),
          provider: kind,
          host: whole.host.trim(),
          port: Number(whole.port),
          transport,
          serial: kind === "bambu" ? whole.serial.trim() : "",
          access_code: kind === "bambu" ? whole.access_code : "",
          api_key: kind === "octoprint" || kind === "prusalink" ? whole.api_key : "",
          ...(typeof fingerprint === "string" && { tls_fingerprint: fingerprint }),
          allow_insecure_http: isPlain && isPlainAllowed,
        });
        onChanged();
        if (isCurrent()) setKnown(tested);
      } finally {
        form.change({ access_code: "", api_key: "" });
      }
    });
  };
  const enable = (enabled: boolean) =>
    void run("enable", async (isCurrent) => {
      setKnown(await switchPrinter(client, id, enabled));
      onChanged();
      if (!isCurrent()) return;
      if (enabled && (await giveToOrigin(place, { kind: "printer3d", id }, isCurrent)) && isCurrent()) {
        setGiven(true);
        await access.change(true);
      }
      // With the last printer the device takes the agents' right away, too.
      if (!enabled && !others.some((one) => one.enabled)) await access.refresh();
    });
  const remove = () =>
    void run("remove", async () => {
      await client.deleteHardwarePrinter3D(id).catch(unlessMissing);
      onChanged();
      onClose();
    });

  return (
    <ThingDialog
      title={known?.name || t("atHome.printer.add")}
      isBusy={busy !== undefined}
      trouble={
        twin !== undefined
          ? t("atHome.printer.twin", { name: twin })
          : failure && (failure.of === "test" ? trouble(failure.cause) : stepTrouble(failure))
      }
      done={
        failure
          ? undefined
          : isGiven
            ? t("atHome.given", { agent: agent?.name })
            : known && !printer
              ? t("atHome.works")
              : undefined
      }
      submit={{
        label: t(works ? "atHome.server.save" : known ? "atHome.testAgain" : "atHome.test"),
        isBusy: busy === "test",
        onSubmit: test,
      }}
      remove={known && { name: known.name, onRemove: remove }}
      onClose={onClose}
    >
      {known && (
        <div>
          <PermissionRow
            title={t("atHome.printer.on")}
            description={t("atHome.printer.onNote")}
            checked={known.enabled}
            disabled={busy !== undefined}
            loading={busy === "enable"}
            onChange={enable}
          />
          {agent && known.enabled && (
            <PermissionRow
              title={t("atHome.printer.mayUse", { agent: agent.name })}
              description={access.obstacle}
              checked={access.isAllowed}
              disabled={busy !== undefined || !access.isKnown}
              loading={busy === "access"}
              onChange={(isAllowed) => void run("access", () => access.change(isAllowed))}
            />
          )}
        </div>
      )}
      {!known && (
        <ChoiceField
          label={t("atHome.fields.kind")}
          value={kind}
          options={OPTIONS}
          onChoose={(next) => {
            setKind(next);
            form.change({ port: PRINTER_KINDS[next].port });
            setWeb("http");
            setPlainAllowed(false);
            setPlainMissing(false);
          }}
        />
      )}
      <ThingFields {...form.shown} isLocked={busy !== undefined} />
      {kind !== "bambu" && (
        <ChoiceField label={t("atHome.printer.transport")} value={web} options={TRANSPORTS} onChoose={setWeb} />
      )}
      {isPlain && (
        <div className="grid gap-1.5">
          <label className="flex cursor-pointer items-start gap-3 text-small text-primary">
            <Checkbox
              className="mt-0.5"
              checked={isPlainAllowed}
              disabled={busy !== undefined}
              aria-describedby={plainFault}
              aria-invalid={isPlainMissing && !isPlainAllowed}
              onCheckedChange={(isAllowed) => setPlainAllowed(isAllowed === true)}
            />
            {t("atHome.printer.plain")}
          </label>
          <p id={plainFault} className="pl-7 text-caption text-tertiary">
            {isPlainMissing && !isPlainAllowed ? (
              <span role="alert" className="text-error">
                {t("atHome.printer.plainMissing")}
              </span>
            ) : (
              t("atHome.printer.plainNote")
            )}
          </p>
        </div>
      )}
    </ThingDialog>
  );
}
