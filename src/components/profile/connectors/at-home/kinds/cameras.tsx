import { Cctv } from "lucide-react";
import { Button } from "#src/components/ui/button.tsx";
import { t } from "#src/i18n/connections.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { CameraCard } from "../camera-card.tsx";
import { CameraDialog, type CameraPreset } from "../camera-dialog.tsx";
import { FindDialog } from "../find-dialog.tsx";
import type { Opened, ThingKind } from "./kind.ts";
import { screens } from "./screens.tsx";
import { stateOf } from "./trouble.ts";

export const cameras = {
  name: "cameras",
  load: (client: LocalServerClient) => client.listHardwareCameras(),
};

export const cameraDialog = (camera?: HardwareCamera, preset?: CameraPreset): Opened => ({
  key: `camera ${camera?.camera_id ?? preset?.id ?? ""}`,
  draw: ({ client, agent, origin, home, onClose }) => (
    <CameraDialog
      {...{ client, agent, origin, camera, preset, onClose }}
      onChanged={() => void home.refresh(cameras)}
    />
  ),
});

/** Looks for cameras in the network, and for televisions when they are wanted, too. */
const search = (types: readonly ("camera" | "tv")[]): Opened => ({
  key: `search ${types.join()}`,
  draw: ({ client, agent, origin, request, home, onShow, onClose }) => (
    <FindDialog
      {...{ client, agent, origin, types, onClose }}
      networkCIDR={request?.networkCIDR}
      known={home.of(cameras) ?? []}
      onCamera={(camera, preset) => onShow(cameraDialog(camera, preset))}
      onChanged={() => void home.refresh(cameras, screens)}
    />
  ),
});

export const camerasAtHome: ThingKind = {
  lists: [cameras],
  rows: (home) =>
    (home.of(cameras) ?? []).map((camera) => {
      const opens = cameraDialog(camera);
      const isSilent = camera.status === "connection_failed";
      return {
        key: `camera ${camera.camera_id}`,
        icon: Cctv,
        name: camera.name,
        detail: t("connections:home.kind.camera"),
        agentsMay: "cameras",
        ...stateOf(camera),
        opens,
        beside: isSilent
          ? ({ onShow }) => (
              <Button variant="outline" size="sm" className="relative" onClick={() => onShow(opens)}>
                {t("connections:home.again")}
              </Button>
            )
          : undefined,
        card: camera.enabled
          ? ({ onShow, ...around }) => (
              // The next camera comes to the same place, and has nothing to do with what this one was told.
              <CameraCard key={camera.camera_id} {...around} camera={camera} onOpen={() => onShow(opens)} />
            )
          : undefined,
      };
    }),
  offerFor: ({ setup_kind, connector_key: key }) =>
    setup_kind === "camera_settings"
      ? {
          key,
          icon: Cctv,
          name: t("connections:home.kind.camera"),
          detail: t("connections:atHome.offer.camera"),
          opens: search(["camera"]),
        }
      : undefined,
  askedFor: ({ types }) =>
    types.includes("camera") ? search((["camera", "tv"] as const).filter((type) => types.includes(type))) : undefined,
};
