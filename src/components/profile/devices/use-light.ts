import { useEffect, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import {
  AmbientLightNotSupportedError,
  type AmbientLightSettings,
} from "#src/services/local-server/domains/ambient-light.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { settledIf } from "#src/services/local-server/settled.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";

const SETTLED_MS = 250;

type Night = AmbientLightSettings["night"];
type LightChange = Partial<Omit<AmbientLightSettings, "night">> & { night?: Partial<Night> };

const changed = (light: AmbientLightSettings, change: LightChange): AmbientLightSettings => ({
  ...light,
  ...change,
  night: { ...light.night, ...change.night },
});

/** The last change of a device's light. Whoever comes back to the page meanwhile waits for it. */
const lastChanges = new WeakMap<LocalServerClient, Promise<void>>();

/**
 * What the user sees is what they chose last; the device gets it when they pause. It takes all settings at once, so those
 * that weren't touched here stay as somebody else has set them.
 */
export function useLight(client: LocalServerClient) {
  const { t } = useTranslation("deviceSettings");
  const [light, setLight] = useState<AmbientLightSettings>();
  const [trouble, setTrouble] = useState<"none" | "failed">();
  const [attempt, setAttempt] = useState(0);
  const wanted = useRef<LightChange>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const send = useRef(() => {});
  useEffect(() => {
    let isShown = attempt >= 0;
    const load = async () => {
      try {
        await lastChanges.get(client);
        const found = await client.getAmbientLightSettings();
        if (!isShown) return;
        // The device may be back after a failure.
        setTrouble(undefined);
        if (!wanted.current) setLight(found);
      } catch (error) {
        if (isShown) setTrouble(error instanceof AmbientLightNotSupportedError ? "none" : "failed");
      }
    };
    const apply = async () => {
      const own = wanted.current;
      if (!own) return;
      try {
        const settings = changed(await client.getAmbientLightSettings(), own);
        const isSo = async () => {
          const now = await client.getAmbientLightSettings();
          return JSON.stringify(changed(now, own)) === JSON.stringify(now);
        };
        await settledIf(() => client.updateAmbientLightSettings(settings), isSo);
        if (wanted.current !== own) return;
        wanted.current = undefined;
        if (isShown) setLight(settings);
      } catch (cause) {
        if (wanted.current !== own) return;
        wanted.current = undefined;
        if (isShown) notify.error(changeFailureText(cause, t("light.failed")), { cause });
        void load();
      }
    };
    /** One change after the other: a device that got two at once could keep the first. */
    const change = oneAtATime(async () => {
      const applied = apply();
      lastChanges.set(client, applied);
      await applied;
    });
    send.current = () => {
      clearTimeout(timer.current);
      if (wanted.current) change("");
    };
    void load();
    return () => {
      // Who leaves the page right after a choice means it, too.
      send.current();
      isShown = false;
    };
  }, [client, attempt, t]);
  const change = (part: LightChange) => {
    if (!light) return;
    const { current: before } = wanted;
    wanted.current = { ...before, ...part, night: { ...before?.night, ...part.night } };
    setLight(changed(light, part));
    clearTimeout(timer.current);
    timer.current = setTimeout(() => send.current(), SETTLED_MS);
  };
  const retry = () => {
    setTrouble(undefined);
    setAttempt(attempt + 1);
  };
  return { light, trouble, change, retry };
}
