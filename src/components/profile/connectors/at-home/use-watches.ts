import { createElement, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  createCameraWatch,
  deleteCameraWatch,
  listCameraWatches,
  type NewWatch,
  switchCameraWatch,
} from "#src/services/hardware/camera-watches.ts";
import type { CameraMonitoringPolicy, HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useStep } from "./use-step.ts";

type Told = ReadonlyMap<string, CameraMonitoringPolicy | undefined>;

/** What may be done with a camera's picture at this device. */
export function useCameraAbilities(client: LocalServerClient) {
  const key = `camera abilities ${client.deviceSn}`;
  return useLoaded(key, () => client.getHardwareCameraRuntimeCapabilities({ timeoutMs: 10_000 })).value;
}

/** What one camera is watched for. Only what the device has confirmed is shown. */
export function useWatches(client: LocalServerClient, camera: HardwareCamera) {
  const { t } = useTranslation("connections");
  const confirm = useConfirm();
  const abilities = useCameraAbilities(client);
  const { camera_id: cameraId } = camera;
  const { value, hasFailed, refresh, retry } = useLoaded(`camera watches ${client.deviceSn} ${cameraId}`, () =>
    listCameraWatches(client, cameraId),
  );
  // The device's own answers count until the whole list is read again.
  const [told, setTold] = useState<{ since: typeof value; policies: Told }>({ since: undefined, policies: new Map() });
  const tell = (id: string, policy: CameraMonitoringPolicy | undefined) =>
    setTold((before) => ({
      since: value,
      policies: new Map(before.since === value ? before.policies : []).set(id, policy),
    }));
  const changes: Told = told.since === value ? told.policies : new Map();
  const known = (value ?? []).filter(({ policy_id }) => !changes.has(policy_id));
  const policies = [...known, ...[...changes.values()].filter((policy) => policy !== undefined)].toSorted((a, b) =>
    a.policy_id.localeCompare(b.policy_id, undefined, { numeric: true }),
  );

  const { busy, failure, run } = useStep<string>();
  const place = { client, cameraId, onPolicy: (policy: CameraMonitoringPolicy) => tell(policy.policy_id, policy) };
  const wordsOf = ({ subject_kind: subject }: Record<string, unknown>): string =>
    SUBJECTS.includes(subject as Subject) ? t(`atHome.watch.subject.${subject as Subject}`) : t("atHome.watch.other");

  /** Nobody is watched for in the background without having agreed to it in this very chat. */
  const agree = async (subject: string, isCurrent: () => boolean): Promise<boolean | "no"> => {
    if (!abilities?.monitoring_visual_consent) return false;
    const chat = useChatStore.getState().activeConversationId;
    const isAgreed = await confirm({
      status: "warning",
      title: t("atHome.watch.consent.title"),
      description: [
        t("atHome.watch.consent.text"),
        createElement("p", { key: "what", className: "mt-2 text-primary" }, `${camera.name} · ${subject}`),
      ],
      confirmLabel: t("atHome.watch.consent.yes"),
    });
    return isAgreed && isCurrent() && useChatStore.getState().activeConversationId === chat ? true : "no";
  };
  const change = (policy: CameraMonitoringPolicy, enabled: boolean) =>
    run(policy.policy_id, async (isCurrent) => {
      const isAgreed = enabled && (await agree(wordsOf(policy), isCurrent));
      if (isAgreed === "no") return;
      const name = `${camera.name} · ${wordsOf(policy)}`;
      await switchCameraWatch(place, policy, { enabled, isAgreed, name }).finally(refresh);
    });
  /** All of them: one that was forgotten would go on looking. */
  const end = (watched: readonly CameraMonitoringPolicy[]) =>
    run("end", async () => {
      const failures: unknown[] = [];
      for (const policy of watched) {
        const ended = switchCameraWatch(place, policy, { enabled: false, isAgreed: false, name: "" });
        await ended.catch((error: unknown) => failures.push(error));
      }
      await refresh();
      if (failures.length > 0) throw failures[0];
    });
  const remove = (policy: CameraMonitoringPolicy) =>
    run(policy.policy_id, async (isCurrent) => {
      await deleteCameraWatch(place, policy, isCurrent);
      tell(policy.policy_id, undefined);
      await refresh();
    });
  const create = (watch: Omit<NewWatch, "sessionId">, onMade?: () => void) =>
    run("new", async (isCurrent) => {
      const subject = wordsOf({ subject_kind: watch.subject });
      const isAgreed = await agree(subject, isCurrent);
      if (isAgreed === "no") return;
      const sessionId = useChatStore.getState().activeConversationId ?? "";
      const name = `${camera.name} · ${subject}`;
      try {
        const made = await createCameraWatch(place, { ...watch, sessionId });
        onMade?.();
        if (isCurrent()) await switchCameraWatch(place, made, { enabled: true, isAgreed, name });
      } finally {
        await refresh();
      }
    });
  const isOffered = abilities?.monitoring === true;
  return {
    isOffered,
    policies,
    isLoading: !value && !hasFailed,
    hasFailed,
    retry,
    busy,
    failure,
    change,
    end,
    remove,
    create,
    wordsOf,
  };
}

export const SUBJECTS = ["person", "animal", "vehicle", "parcel"] as const;
export type Subject = (typeof SUBJECTS)[number];
