import { useRef, useState } from "react";
import { waitAtMost } from "#shared/within-time.ts";
import { snMatches } from "#shared/device-serial.ts";
import { isRecord } from "#shared/readers.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { t } from "#src/i18n/connections.ts";
import { getCustomConnection, updateInCloud } from "#src/services/connectors/custom/cloud.ts";
import { withFieldInList, withTypedEndpoint } from "#src/services/connectors/custom/endpoints.ts";
import {
  type CustomConnectionFormState,
  customConnectionToForm,
  FormFault,
  type FormFaultCode,
  type OnFieldChange,
} from "#src/services/connectors/custom/form.ts";
import {
  buildCustomConnectionRequest,
  canReuseSavedDeviceCredentials,
  type CustomConnectionPayload,
  customConnectionRequiresInsecureConfirmation,
  markCustomConnectionInsecureTransportConfirmed,
  namesOfHeaders,
  programOf,
  requiresSecretRotationConfirmation,
  startsProgram,
  targetOf,
  variablesOf,
} from "#src/services/connectors/custom/payload.ts";
import type { CustomConnection, ToolDefinition } from "#src/services/connectors/custom/records.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { createCustomConnection, type FinishCreation } from "#src/stores/connectors/custom/creation.ts";
import {
  assertCustomConnectionBoundDevice,
  assertCustomConnectionExecutionBinding,
  captureCustomMCPDevice,
  changeDeviceMCPConfiguration,
  CustomConnectionPreflightError,
  CustomMCPDeviceScopeChangedError,
  diagnoseCustomConnectionURL,
  preflightCustomConnectionCreation,
} from "#src/stores/connectors/custom/device.ts";
import type { CreationPlace } from "#src/stores/connectors/custom/receipts.ts";
import { loadCustomConnections } from "#src/stores/connectors/sources.ts";
import { inOneText } from "#src/utils/sentences.ts";
import { agreesToPlainHttp } from "./plain-http.ts";
import { useProgramQuestion } from "./program-question.tsx";

const LONGEST_WAIT_MS = 2000;

type Faults = Partial<Record<keyof CustomConnectionFormState, FormFaultCode>>;
type Told = { tone: "success" | "error"; text: string };
/** The user said no. */
class Declined extends Error {}

const CODES = ["unavailable", "wrong_device", "invalid_target", "unsupported_auth", "unreachable"] as const;

/** What went wrong, in words. What a server has said is never shown. */
export function failureOf(error: unknown, fallback: string): string {
  const code = error instanceof CustomConnectionPreflightError ? CODES.find((one) => one === error.code) : undefined;
  if (code)
    return t(`connections:own.failed.${code}`, { device: deviceNameOf(useConnectionStore.getState().targetSn) });
  const message = (error as Error | undefined)?.message;
  if (message === "connector_creation_pending") return t("connections:own.failed.pending");
  if (message === "connector_creation_intent_unsupported") return t("connections:own.failed.cloudTooOld");
  return fallback;
}

type Options = {
  initial: CustomConnectionFormState;
  /** What was written in it before and isn't saved yet. */
  left?: Partial<CustomConnectionFormState> | undefined;
  /** The connection that is changed; a new one is made without. */
  saved: CustomConnection | undefined;
  place: CreationPlace;
  onSaved: (connection: CustomConnection) => void;
  /** What belongs to a new connection, too. Until it is done the creation isn't. */
  finish?: FinishCreation;
};

/** One connection under edit: what stands in its fields, and the way to try and to save it. */
export function useConnectionForm({ initial, left, saved, place, onSaved, finish }: Options) {
  const confirm = useConfirm();
  const { ask, question } = useProgramQuestion();
  const [form, setForm] = useState({ ...initial, ...left });
  const [isChanged, setChanged] = useState(left !== undefined);
  const [faults, setFaults] = useState<Faults>({});
  const [told, setTold] = useState<Told>();
  const [tools, setTools] = useState<readonly ToolDefinition[]>(saved?.tool_defs ?? []);
  const [newNames, setNewNames] = useState<ReadonlySet<string>>(new Set());
  const [busy, setBusy] = useState<"test" | "save">();
  const running = useRef(false);
  const agreedTarget = useRef<string>(undefined);
  /** A new connection that is stored, though not all went well after that: the next press changes it. */
  const made = useRef<CustomConnection>(undefined);

  /** What stood in the fields before anything was typed there. */
  const loaded = useRef(initial);
  /** What the user calls it and says of it, which nothing that is read in takes away. */
  const ownWords = useRef<Partial<Pick<CustomConnectionFormState, "name" | "description">>>(
    left ? { name: form.name, description: form.description } : {},
  );

  const onChange: OnFieldChange = (field, value) => {
    if (field === "name" || field === "description") ownWords.current = { ...ownWords.current, [field]: value };
    setForm((before) => withFieldInList({ ...before, [field]: value }, field));
    setFaults(({ [field]: _mended, ...others }) => others);
    setChanged(true);
    setTold(undefined);
  };
  const show = (next: CustomConnectionFormState) => {
    loaded.current = next;
    setForm(next);
    setFaults({});
    setChanged(true);
    setTold(undefined);
    setTools([]);
  };
  const fill = (next: CustomConnectionFormState) => {
    const { name, description } = ownWords.current;
    const named = { ...next, name: name?.trim() ? name : next.name };
    show(description?.trim() ? withFieldInList({ ...named, description }, "description") : named);
  };
  /** What is stored now takes the place of what stands in the fields. A new login isn't stored before it is saved. */
  const reset = (stored: CustomConnection) => {
    show(customConnectionToForm(stored));
    const { secret, auth_username } = form;
    if (secret) setForm((next) => ({ ...next, secret, auth_username }));
    setChanged(secret !== "");
    setTools(stored.tool_defs);
  };
  /** Answers how many tools there are that weren't there before. */
  const showTools = (next: readonly ToolDefinition[], isSecond: boolean): number => {
    const known = new Set(tools.map(({ name }) => name));
    const added = isSecond ? next.map(({ name }) => name).filter((name) => !known.has(name)) : [];
    setNewNames(new Set(added));
    setTools(next);
    return added.length;
  };

  /** Whatever is reached without encryption, or started, is agreed to first, as it is sent. */
  async function agreed(payload: CustomConnectionPayload): Promise<CustomConnectionPayload> {
    const target = targetOf(payload);
    let ready = payload;
    if (customConnectionRequiresInsecureConfirmation(payload)) {
      const isSure = agreedTarget.current === target || (await agreesToPlainHttp(confirm, target));
      if (!isSure) throw new Declined();
      agreedTarget.current = target;
      ready = markCustomConnectionInsecureTransportConfirmed(payload);
    }
    if (!startsProgram(form)) return ready;
    const device = captureCustomMCPDevice();
    if (!device) throw new CustomConnectionPreflightError("unavailable");
    const isAllowed = await ask({
      device: deviceNameOf(device.deviceSn),
      deviceSn: device.deviceSn,
      ...programOf(form),
    });
    if (!isAllowed) throw new Declined();
    device.check();
    return ready;
  }

  const secretField = form.transport === "stdio" ? "auth_headers_json" : "secret";
  /** A credential stays where it was given. For another target it is asked for again. */
  function requireSecret(payload: CustomConnectionPayload): void {
    const headers = payload["auth_headers"];
    const isGiven = payload["secret"] ?? headers;
    const known = saved ?? made.current;
    const { auth_kind: kind } = payload;
    if (kind === "none") return;
    const isStored = known?.secret_configured === true;
    // A user name may do without a password, and other ways to sign in come later.
    const needsOne = isStored ? !canReuseSavedDeviceCredentials(form, known) : kind === "bearer" || kind === "header";
    if (!isGiven && needsOne) throw new FormFault(secretField, "required");
    // Several are kept together: those that aren't typed again would be gone.
    const names = startsProgram(form) ? variablesOf(form) : namesOfHeaders(form);
    const wanted = isStored ? names.filter((name) => known.auth_header_names?.includes(name)) : namesOfHeaders(form);
    if (isRecord(headers) && wanted.some((name) => !Object.hasOwn(headers, name)))
      throw new FormFault("auth_headers_json", "required");
  }

  /** Nobody can bring back what a new credential takes the place of. */
  async function requireReplacement(): Promise<void> {
    if (!requiresSecretRotationConfirmation(form)) return;
    const isSure = await confirm({
      appearance: "standard",
      status: "warning",
      title: t("connections:own.replaceSecret.title"),
      description: t("connections:own.replaceSecret.text"),
      confirmLabel: t("connections:own.replaceSecret.yes"),
      cancelLabel: t("connections:own.replaceSecret.no"),
    });
    if (!isSure) throw new Declined();
  }

  /** What the device gets from an address that didn't work. */
  async function explain(): Promise<void> {
    const found = await diagnoseCustomConnectionURL(form).catch(() => undefined);
    const device = deviceNameOf(useConnectionStore.getState().targetSn);
    const status = found?.status_code;
    if (status !== undefined) setTold({ tone: "error", text: t("connections:own.failed.answers", { device, status }) });
  }

  async function run(what: "test" | "save", work: () => Promise<void>, fallback: string): Promise<void> {
    // Two quick presses do one thing.
    if (running.current) return;
    running.current = true;
    setBusy(what);
    setTold(undefined);
    try {
      await work();
    } catch (error) {
      if (error instanceof FormFault) {
        setFaults({ [error.field]: error.code });
        requestAnimationFrame(() => document.querySelector<HTMLElement>(`[data-form-field="${error.field}"]`)?.focus());
      } else if (!(error instanceof Declined) && !(error instanceof CustomMCPDeviceScopeChangedError)) {
        console.warn("[connectors] an own connection failed:", (error as Error).name);
        setTold({ tone: "error", text: failureOf(error, fallback) });
        const isUnreached = error instanceof CustomConnectionPreflightError && error.code === "unreachable";
        if (isUnreached && !startsProgram(form)) await explain();
      }
    } finally {
      running.current = false;
      setBusy(undefined);
    }
  }

  const test = () =>
    run(
      "test",
      async () => {
        if (saved) assertCustomConnectionBoundDevice(saved, captureCustomMCPDevice()?.deviceSn);
        const payload = buildCustomConnectionRequest(withTypedEndpoint(form, loaded.current), {
          includeTestArguments: true,
        });
        // The device tries only what it is given now.
        if (
          saved?.secret_configured &&
          payload.auth_kind !== "none" &&
          !payload["secret"] &&
          !payload["auth_headers"]
        ) {
          throw new FormFault(secretField, "required");
        }
        const found = await preflightCustomConnectionCreation(await agreed(payload));
        const added = showTools(found.tools, tools.length > 0);
        const said = [t("connections:own.tested")];
        if (found.tools.length) said.push(t("connections:own.testedTools", { count: found.tools.length }));
        if (added) said.push(t("connections:own.testedNew", { count: added }));
        setTold({ tone: "success", text: inOneText(...said) });
      },
      t("connections:own.failed.test"),
    );

  const save = () =>
    run(
      "save",
      async () => {
        const payload = buildCustomConnectionRequest(withTypedEndpoint(form, loaded.current));
        requireSecret(payload);
        await requireReplacement();
        const ready = await agreed(payload);
        const connection = await store(ready);
        setChanged(false);
        // The list has it when the user gets there.
        await waitAtMost(LONGEST_WAIT_MS, loadCustomConnections());
        onSaved(connection);
      },
      t("connections:own.failed.save"),
    );

  async function store(payload: CustomConnectionPayload): Promise<CustomConnection> {
    const device = captureCustomMCPDevice();
    if (!device) throw new CustomConnectionPreflightError("unavailable");
    const isWanted = () => snMatches(useConnectionStore.getState().targetSn, device.deviceSn);
    if (payload.kind === "custom_mcp") {
      return saved
        ? changeDeviceMCPConfiguration(saved, payload)
        : createCustomConnection({ place, payload, isWanted, finish });
    }
    const reuseSavedDeviceCredentials = canReuseSavedDeviceCredentials(form, saved);
    const own = await preflightCustomConnectionCreation(payload, { reuseSavedDeviceCredentials });
    device.check();
    const known = saved ?? made.current;
    made.current = await (known
      ? updateInCloud(known.id, own.payload)
      : createCustomConnection({ place, payload: own.payload, isWanted, finish }));
    const { id, execution_location: isTold } = made.current;
    // Not every answer to a change says where the connection runs now.
    const stored = isTold ? made.current : await getCustomConnection(id);
    assertCustomConnectionExecutionBinding(stored, own.payload);
    return stored;
  }

  return {
    form,
    faults,
    told,
    tools,
    newNames,
    busy,
    isChanged,
    question,
    onChange,
    fill,
    reset,
    test: () => void test(),
    save: () => void save(),
    tell: setTold,
    showTools,
  };
}
export type ConnectionForm = ReturnType<typeof useConnectionForm>;
