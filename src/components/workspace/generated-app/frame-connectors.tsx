import { type RefObject, useEffect, useEffectEvent, useRef } from "react";
import { isRecord } from "#shared/readers.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import {
  type AppConnectorStatuses,
  openAppConnectorAuthorization,
  readAppConnectorStatuses,
  subscribeAppConnectorStatusChanges,
} from "#src/stores/connectors/app-connectors.ts";
import { type ConnectorWish, isConnectorWish } from "./connector-wish.ts";
import { useAppFrameActive } from "./frame-active.ts";

/** Who was just told no doesn't ask again at once, and who has led the user away doesn't do so again, whichever app it is. */
const PAUSE_MS = 30_000;
const asked = { isOpen: false, saidNoAt: -Infinity, ledAwayAt: -Infinity };
const isOver = (begun: number) => performance.now() - begun >= PAUSE_MS;
const mayAsk = () => !asked.isOpen && isOver(asked.saidNoAt);
/** Whether the user has just clicked in the frame. Not every browser tells. */
const isClicked = (frame: HTMLIFrameElement | null) =>
  document.activeElement === frame && (((navigator.userActivation ?? {}) as Partial<UserActivation>).isActive ?? true);

const MOST_WATCHED = 32;
const LONGEST_ID = 128;

const idOf = (value: unknown) =>
  typeof value === "string" && value.length <= LONGEST_ID ? value.trim().toLowerCase() : "";
const idsOf = (value: unknown) =>
  Array.isArray(value) ? [...new Set(value.slice(0, MOST_WATCHED).map(idOf).filter(Boolean))] : [];

type AppConnectorAuthorizationLifecycleProps = {
  /** The app's name. */
  title: string;
  frame: RefObject<HTMLIFrameElement | null>;
  /** The address that was given to the frame; only its origin hears the answers. */
  src: string;
  /** What the app said before this was there. */
  first: ConnectorWish;
  /** Leads to the page of the user's accounts. */
  onSettings?: (() => void) | undefined;
};

/** Tells an app how things stand with the services that it names, and connects one when it asks for that. */
export function AppConnectorAuthorizationLifecycle({
  title,
  frame,
  src,
  first,
  onSettings,
}: AppConnectorAuthorizationLifecycleProps): null {
  const watched = useRef<readonly string[]>([]);
  const running = useRef<AbortController>(null);
  const isActive = useAppFrameActive();
  const { t } = useTranslation("apps");
  const confirm = useConfirm();
  const agrees = async (service: string) => {
    if (!mayAsk()) return false;
    asked.isOpen = true;
    try {
      const names = { name: title, service };
      const yes = await confirm({
        title: t("connect.title", names),
        description: t("connect.note", names),
        confirmLabel: t("connect.yes"),
        cancelLabel: t("connect.no"),
      });
      if (!yes) asked.saidNoAt = performance.now();
      return yes;
    } finally {
      asked.isOpen = false;
    }
  };
  const answer = useEffectEvent((message: Record<string, unknown>) => {
    const origin = URL.parse(src)?.origin;
    if (origin && origin !== "null") frame.current?.contentWindow?.postMessage(message, origin);
  });
  const tellStatuses = useEffectEvent((statuses: AppConnectorStatuses) =>
    answer({ type: "morvane:connector-statuses", statuses }),
  );
  const authorize = useEffectEvent(async (data: Record<string, unknown>) => {
    const provider = idOf(data["provider"]);
    // Nobody who looks elsewhere has asked for this.
    if (!provider || !isActive || running.current) return;
    const run = new AbortController();
    running.current = run;
    const user = { hasClicked: isClicked(frame.current), hasAgreed: false };
    const ask = async (service: string) => (user.hasAgreed = await agrees(service));
    try {
      const result = await openAppConnectorAuthorization(provider, run.signal, ask);
      answer({ type: "morvane:authorize-result", id: data["id"], provider, ...result });
      // Who has agreed is shown there why it didn't work.
      const isWanted = user.hasAgreed || (user.hasClicked && mayAsk() && isOver(asked.ledAwayAt));
      if (result.mode !== "settings" || !isWanted) return;
      asked.ledAwayAt = performance.now();
      onSettings?.();
    } catch {
      // The app has gone.
    } finally {
      running.current = null;
    }
  });
  const onWish = useEffectEvent(({ type, data }: ConnectorWish) => {
    if (type === "morvane:authorize") return void authorize(data);
    watched.current = idsOf(data["providers"]);
    if (watched.current.length) void readAppConnectorStatuses(watched.current).then(tellStatuses);
  });
  useEffect(() => {
    onWish(first);
    const hear = ({ source, data }: MessageEvent) => {
      if (!isRecord(data) || source !== frame.current?.contentWindow || !isConnectorWish(data)) return;
      onWish({ type: data["type"] as ConnectorWish["type"], data });
    };
    window.addEventListener("message", hear);
    const off = subscribeAppConnectorStatusChanges(
      () => watched.current,
      (statuses) => tellStatuses(statuses),
    );
    return () => {
      window.removeEventListener("message", hear);
      off();
      running.current?.abort();
    };
  }, [first, frame]);
  return null;
}
