import { useState } from "react";
import { Tabs } from "#src/components/ui/tabs.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { removeCamera } from "#src/services/hardware/camera-watches.ts";
import { newCameraId } from "#src/services/hardware/enrollment.ts";
import { switchCamera } from "#src/services/hardware/switches.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { lookForRecordings } from "#src/stores/hardware/recordings.ts";
import { CameraEvents } from "./camera-events.tsx";
import { LiveView } from "./live-view.tsx";
import { giveToOrigin, type Place } from "./origin.ts";
import { RecordingPanel } from "./recording-panel.tsx";
import { ThingDialog, useTrouble } from "./thing-dialog.tsx";
import { type FieldSpec, PermissionRow, ThingFields } from "./thing-fields.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { stepTrouble, useStep } from "./use-step.ts";
import { asText, useThingForm } from "./use-thing-form.ts";
import { useCameraAbilities } from "./use-watches.ts";
import { Watches } from "./watches.tsx";

type FieldName = "name" | "host" | "port" | "path" | "username" | "password";
export type CameraPreset = { id: string; name: string; host?: string | undefined; port?: number | undefined };

type Props = Place & {
  client: LocalServerClient;
  /** None for a new one. */
  camera?: HardwareCamera | undefined;
  preset?: CameraPreset | undefined;
  onChanged: () => void;
  onClose: () => void;
};

const TABS = ["access", "monitoring", "recording"] as const;
const SAFE_PICTURE = /^data:image\/(?:jpeg|png|webp);base64,[A-Za-z0-9+/]+=*$/;

/** A camera is signed in to, shows what it sees, and is opened to agents. */
export function CameraDialog({ client, camera, preset, onChanged, onClose, ...place }: Props) {
  const { t } = useTranslation("connections");
  const trouble = useTrouble();
  const { agent } = place;
  const access = useAgentAccess(client, "cameras", agent?.id);
  const { busy, failure, run } = useStep<"test" | "enable" | "access" | "give" | "remove">();
  const [known, setKnown] = useState(camera);
  /** Whoever adds a camera wants it on. From then on it is as its owner leaves it. */
  const [wasOn, setWasOn] = useState(camera !== undefined);
  /** One id for all tries, so that a camera whose first answer was lost doesn't stand there twice. */
  const [id] = useState(() => camera?.camera_id ?? preset?.id ?? newCameraId());
  const [picture, setPicture] = useState("");
  const [isGiven, setGiven] = useState(false);
  const isNew = camera === undefined;
  // What works already is only changed.
  const works = known !== undefined && known.status !== "connection_failed" && failure?.of !== "test";
  const abilities = useCameraAbilities(client);
  const [tab, setTab] = useState<(typeof TABS)[number]>("access");
  const fields: FieldSpec<FieldName>[] = [
    { name: "name", label: t("atHome.fields.name") },
    { name: "host", label: t("atHome.fields.host"), isHalf: true },
    { name: "port", label: t("atHome.fields.port"), isHalf: true },
    { name: "username", label: t("atHome.fields.username"), isOptional: true, isHalf: true },
    {
      name: "password",
      label: t("atHome.fields.password"),
      note: known && t("atHome.server.secretNote"),
      isOptional: true,
      isSecret: true,
      isHalf: true,
    },
    { name: "path", label: t("atHome.fields.path"), isOptional: true, note: t("atHome.camera.pathNote") },
  ];
  const form = useThingForm(fields, () => ({
    name: camera?.name ?? preset?.name ?? "",
    host: camera?.host ?? preset?.host ?? "",
    port: asText(camera?.["port"]) || asText(preset?.port) || "554",
    path: asText(camera?.["path"]),
    username: "",
    password: "",
  }));

  const give = async (isCurrent: () => boolean) => {
    if (!(await giveToOrigin(place, { kind: "camera", id }, isCurrent)) || !isCurrent()) return;
    setGiven(true);
    await access.change(true);
  };
  const test = () => {
    const whole = form.whole();
    if (!whole) return;
    void run("test", async (isCurrent) => {
      const { name, host, port, path, username, password } = whole;
      try {
        const tested = await client.testHardwareCameraDraft({
          camera_id: id,
          name: name.trim(),
          host: host.trim(),
          port: Number(port),
          path: path.trim(),
          transport: asText(known?.["transport"]) || "rtsp",
          stream: "",
          // The device keeps the login of a camera that it has.
          ...((!known || username) && { username }),
          ...((!known || password) && { password }),
        });
        form.change({ username: "" });
        onChanged();
        if (!isCurrent()) return;
        setPicture(SAFE_PICTURE.test(tested.preview_data_uri) ? tested.preview_data_uri : "");
        // The device has its login from here on, also when the next step fails.
        setKnown(tested.camera);
        if (!wasOn) {
          setKnown(await switchCamera(client, id, true));
          setWasOn(true);
        }
        onChanged();
      } finally {
        form.change({ password: "" });
      }
      if (isCurrent()) await give(isCurrent);
    });
  };
  const remove = () =>
    void run("remove", async () => {
      await removeCamera(client, id).finally(() => lookForRecordings(client));
      onChanged();
      onClose();
    });

  return (
    <ThingDialog
      title={known?.name || t("atHome.camera.add")}
      isBusy={busy !== undefined}
      trouble={failure && (failure.of === "test" && !known ? trouble(failure.cause) : stepTrouble(failure))}
      done={isGiven && !failure ? t("atHome.given", { agent: agent?.name }) : undefined}
      submit={
        tab === "access"
          ? {
              label: t(works ? "atHome.server.save" : known ? "atHome.testAgain" : "atHome.test"),
              isBusy: busy === "test",
              onSubmit: test,
            }
          : undefined
      }
      remove={known && { name: known.name, what: t("atHome.camera.removeNote"), onRemove: remove }}
      onClose={onClose}
    >
      {known?.enabled ? (
        <LiveView client={client} camera={known} className="rounded-card" />
      ) : (
        picture && (
          <img src={picture} alt={t("atHome.camera.sees")} className="aspect-video rounded-card object-cover" />
        )
      )}
      {known && !isNew && (
        <Tabs
          ariaLabel={known.name}
          value={tab}
          onChange={(next) => setTab(next as typeof tab)}
          items={TABS.filter((id) => id === "access" || abilities?.[id]).map((id) => ({
            id,
            label: t(`atHome.camera.tab.${id}`),
          }))}
        />
      )}
      {tab === "monitoring" && known ? (
        <>
          <Watches client={client} camera={known} agent={agent} />
          <CameraEvents client={client} cameraId={id} />
        </>
      ) : tab === "recording" && known ? (
        <RecordingPanel client={client} camera={known} agent={agent} />
      ) : (
        <>
          {known && (
            <div>
              <PermissionRow
                title={t("atHome.camera.on")}
                checked={known.enabled}
                disabled={busy !== undefined}
                loading={busy === "enable"}
                onChange={(enabled) =>
                  void run("enable", async () => {
                    setKnown(await switchCamera(client, id, enabled).finally(() => lookForRecordings(client)));
                    onChanged();
                  })
                }
              />
              {agent && (
                <PermissionRow
                  title={t("atHome.camera.mayLook", { agent: agent.name })}
                  description={access.obstacle ?? t("atHome.camera.mayLookNote")}
                  checked={access.isAllowed}
                  disabled={busy !== undefined || !access.isKnown}
                  loading={busy === "access"}
                  onChange={(isAllowed) => void run("access", () => access.change(isAllowed))}
                />
              )}
            </div>
          )}
          <ThingFields {...form.shown} isLocked={busy !== undefined} />
        </>
      )}
    </ThingDialog>
  );
}
