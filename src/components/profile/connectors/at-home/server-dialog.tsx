import { useState } from "react";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { unlessMissing } from "#src/services/hardware/camera-watches.ts";
import {
  createProtocolConnection,
  type ProtocolAdapterDescriptor,
  protocolEndpointFromHostPort,
  protocolEndpointHostPort,
  ProtocolConnectionInputError,
  updateProtocolConnection,
} from "#src/services/hardware/protocol.ts";
import {
  httpStatusOf,
  type LocalServerClient,
  type ProtocolConnection,
  type ProtocolConnectionSettings,
} from "#src/services/local-server/index.ts";
import { ChoiceField } from "../own/form-fields.tsx";
import { giveToOrigin, type Place } from "./origin.ts";
import { ThingDialog, useTrouble } from "./thing-dialog.tsx";
import { type FieldSpec, ThingFields } from "./thing-fields.tsx";
import { useStep } from "./use-step.ts";
import { useThingForm } from "./use-thing-form.ts";

type FieldName = "name" | "host" | "port" | "root" | "username" | "secret";

type Props = Place & {
  client: LocalServerClient;
  adapter: ProtocolAdapterDescriptor;
  connection?: ProtocolConnection | undefined;
  onChanged: () => void;
  onClose: () => void;
};

/** A server at home, such as one with folders. One that the device has is read before it is shown. */
export function ServerDialog(props: Props) {
  const { client, connection, onClose } = props;
  const id = connection?.connection_id;
  // What was there the last time would fill the fields, and be saved again.
  const [opening] = useState(() => crypto.randomUUID());
  const { value, hasFailed } = useLoaded(`server at home ${client.deviceSn} ${id} ${opening}`, async () =>
    id ? client.getProtocolConnectionSettings(id) : "new",
  );
  const { t } = useTranslation("connections");
  if (value) return <Server {...props} settings={value === "new" ? undefined : value} />;
  return (
    <ThingDialog
      title={connection?.display_name ?? ""}
      isBusy={false}
      trouble={hasFailed ? t("atHome.trouble.device") : undefined}
      onClose={onClose}
    >
      {!hasFailed && <SkeletonText lines={5} />}
    </ThingDialog>
  );
}

const FIELD_OF: Partial<Record<ProtocolConnectionInputError["code"], FieldName>> = {
  PROTOCOL_DISPLAY_NAME_INVALID: "name",
  PROTOCOL_ENDPOINT_INVALID: "host",
  PROTOCOL_ROOT_INVALID: "root",
  PROTOCOL_USERNAME_INVALID: "username",
  PROTOCOL_SECRET_INVALID: "secret",
};

function hostPortOf(settings: ProtocolConnectionSettings | undefined, adapter: ProtocolAdapterDescriptor) {
  try {
    if (settings) return protocolEndpointHostPort(settings.endpoint, adapter);
  } catch (error) {
    console.warn("[hardware] the address of a server can't be read:", error);
  }
  return { host: "", port: String(adapter.default_port) };
}

type ServerProps = Props & { settings: ProtocolConnectionSettings | undefined };

function Server({ client, adapter, connection, settings, onChanged, onClose, ...place }: ServerProps) {
  const { t } = useTranslation("connections");
  const trouble = useTrouble();
  const { busy, failure, run } = useStep<"save" | "remove">();
  const [known, setKnown] = useState(connection);
  const [isGiven, setGiven] = useState(false);
  const canWrite = adapter.capabilities.some((word) => word === "files_write" || word === "shell");
  const [access, setAccess] = useState<"read" | "write">(() =>
    canWrite && (settings?.requested_access ?? adapter.default_access_level) === "write" ? "write" : "read",
  );
  const fields: FieldSpec<FieldName>[] = [
    { name: "name", label: t("atHome.fields.name") },
    { name: "host", label: t("atHome.fields.host"), isHalf: true },
    { name: "port", label: t("atHome.fields.port"), isHalf: true },
    {
      name: "root",
      label: t("atHome.fields.root"),
      note: adapter.endpoint_path_required ? t("atHome.server.rootNote") : undefined,
    },
    { name: "username", label: t("atHome.fields.username"), isHalf: true },
    {
      name: "secret",
      label: t("atHome.fields.password"),
      note: known ? t("atHome.server.secretNote") : undefined,
      isSecret: true,
      isOptional: known !== undefined,
      isHalf: true,
    },
  ];
  const form = useThingForm(fields, () => ({
    name: settings?.display_name ?? "",
    ...hostPortOf(settings, adapter),
    root: settings?.remote_root ?? "/",
    username: settings?.username ?? "",
    secret: "",
  }));

  const store = async (whole: Record<FieldName, string>): Promise<ProtocolConnection> => {
    const input = {
      display_name: whole.name,
      adapter_id: adapter.adapter_id,
      endpoint: protocolEndpointFromHostPort(whole.host, whole.port, adapter),
      remote_root: whole.root,
      username: whole.username,
      secret: whole.secret,
      requested_access: access,
    };
    return known
      ? updateProtocolConnection(client, known.connection_id, input)
      : createProtocolConnection(client, input);
  };
  const save = () => {
    const whole = form.whole();
    if (!whole) return;
    void run("save", async (isCurrent) => {
      try {
        const stored = await store(whole);
        onChanged();
        setKnown(stored);
        const tested = await client.testProtocolConnection(stored.connection_id);
        onChanged();
        setKnown(tested);
        if (tested.status !== "connected" || tested.security_state !== "verified" || !isCurrent()) return;
        form.change({ secret: "" });
        const granted = { adapter: adapter.adapter_id, id: tested.connection_id, access };
        if (await giveToOrigin(place, granted, isCurrent)) setGiven(true);
      } catch (error) {
        const field = error instanceof ProtocolConnectionInputError && FIELD_OF[error.code];
        if (field) form.setFaults([field]);
        throw error;
      }
    });
  };
  const remove = ({ connection_id }: ProtocolConnection) =>
    void run("remove", async () => {
      await client.deleteProtocolConnection(connection_id).catch(unlessMissing);
      onChanged();
      onClose();
    });

  const isTested = known !== undefined && known !== connection && busy === undefined;
  const works = isTested && known.status === "connected" && known.security_state === "verified";
  const why = failure
    ? httpStatusOf(failure.cause) === 409
      ? t("atHome.server.nameTaken")
      : failure.cause instanceof ProtocolConnectionInputError
        ? t("atHome.server.invalid")
        : trouble(failure.cause)
    : isTested && !works
      ? t(known.status === "offline" ? "atHome.server.offline" : "atHome.server.refused")
      : undefined;
  return (
    <ThingDialog
      title={connection?.display_name ?? t("atHome.addNamed", { name: adapter.display_name })}
      isBusy={busy !== undefined}
      trouble={why}
      done={isGiven ? t("atHome.given", { agent: place.agent?.name }) : works && !why ? t("atHome.works") : undefined}
      submit={{ label: t("atHome.server.save"), isBusy: busy === "save", onSubmit: save }}
      remove={known && { name: known.display_name, onRemove: () => remove(known) }}
      onClose={onClose}
    >
      <ThingFields {...form.shown} isLocked={busy !== undefined} />
      {canWrite && (
        <ChoiceField
          label={t("atHome.server.access")}
          value={access}
          options={(["read", "write"] as const).map((value) => ({ value, label: t(`atHome.server.${value}`) }))}
          onChoose={setAccess}
        />
      )}
    </ThingDialog>
  );
}
