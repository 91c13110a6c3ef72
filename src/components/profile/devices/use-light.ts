import { useEffect, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/deviceSettings.ts";
import {
  AmbientLightNotSupportedError,
  type AmbientLightSettings,
} from "#src/services/local-server/domains/ambient-light.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { oneAtATime } from "#src/utils/one-at-a-time.ts";

const SETTLED_MS = 250;

/** What the user sees is what they chose last; the device gets it when they pause. */
export function useLight(client: LocalServerClient) {
  const { t } = useTranslation("deviceSettings");
  const [light, setLight] = useState<AmbientLightSettings>();
  const [trouble, setTrouble] = useState<"none" | "failed">();
  const [attempt, setAttempt] = useState(0);
  const wanted = useRef<AmbientLightSettings>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const send = useRef(() => {});
  useEffect(() => {
    let isShown = attempt >= 0;
    const load = async () => {
      try {
        const found = await client.getAmbientLightSettings();
        if (!isShown) return;
        // The device may be back after a failure.
        setTrouble(undefined);
        if (!wanted.current) setLight(found);
      } catch (error) {
        if (isShown) setTrouble(error instanceof AmbientLightNotSupportedError ? "none" : "failed");
      }
    };
    /** One change after the other: a device that got two at once could keep the first. */
    const change = oneAtATime(async () => {
      const settings = wanted.current;
      if (!settings) return;
      try {
        await client.updateAmbientLightSettings(settings);
        if (wanted.current === settings) wanted.current = undefined;
      } catch (cause) {
        if (wanted.current !== settings) return;
        wanted.current = undefined;
        if (isShown) notify.error(changeFailureText(cause, t("light.failed")), { cause });
        void load();
      }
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
  const change = (part: Partial<AmbientLightSettings>) => {
    if (!light) return;
    const next = { ...light, ...part };
    wanted.current = next;
    setLight(next);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => send.current(), SETTLED_MS);
  };
  const retry = () => {
    setTrouble(undefined);
    setAttempt(attempt + 1);
  };
  return { light, trouble, change, retry };
}
