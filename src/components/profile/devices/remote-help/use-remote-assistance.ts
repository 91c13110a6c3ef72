import { useEffect, useEffectEvent, useState } from "react";
import { t } from "#src/i18n/deviceSettings.ts";
import {
  durationFromSession,
  errorDetail,
  isActiveRemoteAssistanceStatus,
  isRemoteAssistanceAlreadyEnabled,
  isRemoteAssistanceNotFound,
  isRemoteAssistanceUnclear,
  remoteAssistance,
  type RemoteAssistanceDuration,
  type RemoteAssistanceSession,
} from "#src/services/remote-assistance/index.ts";
import { useRemoteAssistanceStore } from "#src/stores/remote-assistance.ts";
import { cloudNow } from "#src/utils/qcap/index.ts";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { newestQuestion } from "#src/utils/session/index.ts";

const LOOK_AGAIN_MS = 5000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** "unclear": something was asked, and nobody here knows what came of it. */
type Door = "looking" | "open" | "closed" | "unclear" | "unavailable";
type Failure = "loadFailed" | "createFailed" | "revokeFailed" | "alreadyEnabledConflict";

const isOpen = ({ status }: RemoteAssistanceSession) => isActiveRemoteAssistanceStatus(status);

/** The support door of one device. It is called closed only when the cloud has said so. */
export function useRemoteAssistance(deviceSn: string) {
  const { remember } = useRemoteAssistanceStore();
  const [session, setSession] = useState(() => useRemoteAssistanceStore.getState().sessions[deviceSn]);
  const [door, setDoor] = useState<Door>(session && isOpen(session) ? "open" : "looking");
  const [error, setError] = useState("");
  const [loading, setLoading] = useState(false);
  const [duration, setDuration] = useState<RemoteAssistanceDuration>("1h");
  const [sudo, setSudo] = useState(false);
  const [questions] = useState(newestQuestion);

  const show = (incoming: RemoteAssistanceSession) => {
    const now = remember(deviceSn, incoming);
    setSession(now);
    setDoor(isOpen(now) ? "open" : "closed");
    if (isOpen(now)) setDuration(durationFromSession(now, cloudNow()));
    setSudo(false);
    return now;
  };
  const fail = (what: Failure, cause?: unknown) =>
    setError(t(`deviceSettings:remoteAssistance.${what}`) + errorDetail(cause));
  const takeAway = () => {
    remember(deviceSn, { status: "disabled", sudo_enabled: false });
    setSession(undefined);
    setDoor("unavailable");
  };

  const look = () =>
    questions.ask(async (isNewest) => {
      try {
        const found = await remoteAssistance.status(deviceSn);
        if (!isNewest()) return;
        setError("");
        show(found);
      } catch (cause) {
        if (!isNewest()) return;
        if (isRemoteAssistanceNotFound(cause)) takeAway();
        else {
          fail("loadFailed", cause);
          setDoor((before) => (before === "looking" ? "unclear" : before));
        }
      }
    });
  const onLook = useEffectEvent(look);
  useEffect(() => {
    const begin = async () => onLook();
    void begin();
    return questions.drop;
  }, [questions]);
  // What the user has just asked for tells more, and a look would take its place.
  useLookAgain(door === "unclear" && !loading && LOOK_AGAIN_MS, () => void look());

  const onEnd = useEffectEvent(() => session && show(session));
  const endsAt = door === "open" ? Date.parse(session?.expires_at ?? "") : NaN;
  useEffect(() => {
    if (Number.isNaN(endsAt)) return;
    const timer = setTimeout(() => onEnd(), Math.min(LONGEST_TIMER_MS, Math.max(0, endsAt - cloudNow()) + 50));
    return () => clearTimeout(timer);
  }, [endsAt]);

  /** Does one thing at a time. What it finds out after the page has gone changes nothing. */
  const act = async (work: (isCurrent: () => boolean) => Promise<unknown>) => {
    if (loading) return;
    setLoading(true);
    setError("");
    try {
      await questions.ask(work);
    } finally {
      setLoading(false);
    }
  };
  /** After a lost answer the cloud itself tells how the door is. False as long as it can't. */
  const findOut = async (isCurrent: () => boolean): Promise<RemoteAssistanceSession | undefined> => {
    const found = await remoteAssistance.status(deviceSn).catch(() => undefined);
    if (!isCurrent()) return undefined;
    if (!found) setDoor("unclear");
    return found && show(found);
  };

  const open = async (isCurrent: () => boolean, length = duration, withSudo = sudo) => {
    try {
      const made = await remoteAssistance.create(deviceSn, length, withSudo);
      if (isCurrent()) show(made);
    } catch (cause) {
      if (!isCurrent()) return;
      if (isRemoteAssistanceNotFound(cause)) return takeAway();
      const isThere = isRemoteAssistanceAlreadyEnabled(cause);
      if (!isThere && !isRemoteAssistanceUnclear(cause)) return fail("createFailed", cause);
      const found = await findOut(isCurrent);
      if (found && !isOpen(found)) fail(isThere ? "alreadyEnabledConflict" : "createFailed", cause);
    }
  };
  /** True when it is closed for certain. */
  const close = async (isCurrent: () => boolean): Promise<boolean> => {
    const known = session?.session_id ? session : await findOut(isCurrent);
    if (!isCurrent() || !known) return false;
    if (!isOpen(known) || !known.session_id) return true;
    try {
      const ended = await remoteAssistance.revoke(deviceSn, known.session_id);
      if (!isCurrent()) return false;
      return !isOpen(show({ ...ended, session_id: known.session_id }));
    } catch (cause) {
      if (!isCurrent()) return false;
      const found = isRemoteAssistanceUnclear(cause) ? await findOut(isCurrent) : known;
      if (found && isOpen(found)) fail("revokeFailed", cause);
      return found !== undefined && !isOpen(found);
    }
  };

  return {
    session,
    door,
    error,
    loading,
    duration,
    setDuration,
    sudo,
    setSudo,
    look: () => void look(),
    create: () => void act((isCurrent) => open(isCurrent)),
    end: () => void act(close),
    regenerate: () =>
      void act(async (isCurrent) => {
        if (!session) return;
        const [length, withSudo] = [durationFromSession(session, cloudNow()), session.sudo_enabled];
        if (!(await close(isCurrent))) return;
        await open(isCurrent, length, withSudo);
        if (isCurrent()) setDuration(length);
      }),
    /** The code, as long as it still opens something. */
    codeOfNow: () => {
      const known = useRemoteAssistanceStore.getState().sessions[deviceSn];
      return known && remember(deviceSn, known).auth_code;
    },
  };
}
