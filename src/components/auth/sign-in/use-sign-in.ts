import { useEffect, useRef, useState } from "react";
import { factsOf, type Region, REGIONS } from "#shared/regions.ts";
import { AuthProxyError, retryAfterSeconds } from "#src/services/account/index.ts";
import { type CodeFlow, keepSentCode, keptSentCode } from "#src/stores/auth/code-under-way.ts";
import {
  forgetSentCode,
  isAuthChallengeCancelled,
  isTerminalCodeFlowError,
  sendSignInCode,
  signInWithPassword,
  verifySignInCode,
  type LoginMethod,
} from "#src/stores/auth/index.ts";
import {
  CODE_LENGTH,
  formatCnPhone,
  isCnPhone,
  isEmail,
  normalizeCnPhone,
  normalizeEmail,
} from "#src/utils/account-identifiers.ts";
import {
  CloudMissingError,
  cloudOf,
  isRegionSelectionLocked,
  SessionBoundaryError,
  setRegion,
  standingNow,
  tokenStorage,
} from "#src/utils/session/index.ts";
import type { LoginConsent } from "../consent/use-login-consent.ts";
import { type Fault, failureText, mistakeText, sendFault, type Mistake, type SignInPlace } from "./failure-texts.ts";
import { useCodeSendState } from "./use-code-send-state.ts";

export type SignInStart = { identifier: string; mode: "password" | "code" };
export type SignInWork = "password" | "sending" | "verifying" | "google" | "wechat";

type SignInCard = {
  region: Region;
  place: SignInPlace;
  start: SignInStart;
  consent: LoginConsent;
  /** The tokens are stored. */
  onSignedIn: (method: LoginMethod, identifier: string) => Promise<void>;
};

const whereIs: Record<Mistake, "identifier" | "password" | "code"> = {
  noIdentifier: "identifier",
  badIdentifier: "identifier",
  otherRegion: "identifier",
  noPassword: "password",
  noCodeSent: "identifier",
  badCode: "code",
};

/** What one card of signing in holds and does. */
export function useSignIn({ region, place, start, consent, onSignedIn }: SignInCard) {
  const isPhone = factsOf(region).signsInWith === "phone";
  const normal = isPhone ? normalizeCnPhone : normalizeEmail;
  const readable = (normalized: string) => (isPhone ? formatCnPhone(normalized) : normalized);
  const [kept] = useState(() => {
    const code = keptSentCode(region);
    const isWanted = start.mode === "code" && [code?.flow.identifier, ""].includes(normal(start.identifier));
    return isWanted ? code : undefined;
  });
  const [mode, setMode] = useState(start.mode);
  const [identifier, setIdentifier] = useState(start.identifier || readable(kept?.flow.identifier ?? ""));
  const [password, setPassword] = useState("");
  const [code, setCode] = useState("");
  const [flow, setFlow] = useState<CodeFlow | undefined>(kept?.flow);
  const [isResent, setResent] = useState(false);
  const [entersCode, setEntersCode] = useState(kept !== undefined);
  const [work, setWork] = useState<SignInWork>();
  const [fault, setFault] = useState<Fault | undefined>(() =>
    cloudOf(region) ? undefined : { at: "all", text: failureText(place, new CloudMissingError()) },
  );
  const codes = useCodeSendState(
    kept && { to: kept.flow.identifier, from: kept.sentAt, until: kept.sentAt + kept.cooldown * 1000 },
  );
  const running = useRef<{ ended: Promise<void>; cancel: (() => void) | undefined }>(undefined);
  // An answer that is given elsewhere once this card is gone would sign in where nobody expects it.
  useEffect(() => () => running.current?.cancel?.(), []);

  const normalized = normal(identifier);
  const typed = isPhone ? identifier.trim() : normalized;
  const wrong = (mistake: Mistake) => {
    const others = REGIONS.find((one) => factsOf(one).signsInWith !== factsOf(region).signsInWith);
    const told = { at: whereIs[mistake], text: mistakeText(place, mistake) };
    setFault(mistake === "otherRegion" ? { ...told, region: others } : told);
  };

  const validatedIdentifier = (): string | undefined => {
    const [fits, fitsElsewhere] = isPhone ? [isCnPhone, isEmail] : [isEmail, isCnPhone];
    const isOthers = !isRegionSelectionLocked() && fitsElsewhere(typed);
    const mistake = !typed ? "noIdentifier" : fits(typed) ? undefined : isOthers ? "otherRegion" : "badIdentifier";
    if (mistake) wrong(mistake);
    return mistake ? undefined : normalized;
  };

  /**
   * Every way of signing in passes here: with the user's consent, for the account that asked, and one at a time. One
   * that only waits for an answer elsewhere gives way; `cancel` ends its wait.
   */
  const runLoginAction = async (name: SignInWork, action: () => Promise<void>, cancel?: () => void): Promise<void> => {
    // Another window may have turned to the other region's cloud, which knows nobody from here.
    setRegion(region);
    const { isOver } = standingNow();
    if (running.current) {
      if (!running.current.cancel) return;
      running.current.cancel();
      await running.current.ended;
      if (running.current) return;
    }
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    running.current = { ended, cancel };
    try {
      if (!(await consent.requestConsent()) || isOver()) return;
      setFault(undefined);
      setWork(name);
      await action();
    } catch (error) {
      // Another window has turned to the other region or signed out, and nobody is signed in.
      const isLost = error instanceof SessionBoundaryError && !tokenStorage.hasSession();
      if (isLost || !isQuiet(error)) setFault({ at: "all", text: failureText(place, error) });
    } finally {
      running.current = undefined;
      setWork(undefined);
      end();
    }
  };

  const passwordLogin = () =>
    runLoginAction("password", async () => {
      const to = validatedIdentifier();
      if (to === undefined) return;
      if (!password) return wrong("noPassword");
      try {
        await signInWithPassword(to, password);
      } catch (error) {
        if (!(error instanceof AuthProxyError) || error.reason !== "AUTH_TOKEN_INVALID") throw error;
        return setFault({ at: "password", text: failureText(place, error) });
      }
      await onSignedIn("password", typed);
    });

  const sendCode = () =>
    runLoginAction("sending", async () => {
      const to = validatedIdentifier();
      if (to === undefined) return;
      if (!codes.tryStart(to)) return setEntersCode(codes.hasCode(to));
      try {
        const sent = await sendSignInCode(to, region);
        codes.sent(to, sent.cooldown);
        keepSentCode({ region, ...sent, sentAt: Date.now() });
        setResent(flow?.identifier === to);
        setFlow(sent.flow);
        setCode("");
        setEntersCode(true);
      } catch (error) {
        codes.finish(to, retryAfterSeconds(error));
        if (isQuiet(error)) throw error;
        setFault(sendFault(place, error));
      }
    });

  const verifyCode = (entered = code) =>
    runLoginAction("verifying", async () => {
      if (!flow) return wrong("noCodeSent");
      if (entered.length !== CODE_LENGTH) return wrong("badCode");
      try {
        await verifySignInCode(flow, entered);
      } catch (error) {
        if (isQuiet(error)) throw error;
        if (isTerminalCodeFlowError(error)) {
          codes.finish(flow.identifier);
          forgetSentCode();
        }
        setFault({ at: "code", text: failureText(place, error) });
        return;
      }
      await onSignedIn(isPhone ? "sms_code" : "email_code", typed);
    });

  return {
    mode,
    identifier,
    password,
    code,
    /** Where the code went that is to be entered now. Another address may stand here since it was sent. */
    sentTo: mode === "code" && entersCode && flow?.identifier === normalized ? typed : undefined,
    /** It isn't the first code that went there. */
    isResent,
    work,
    fault,
    cooldown: codes.cooldownFor(normalized),
    hasCode: codes.hasCode(normalized),
    isPhone,
    setIdentifier: change((text: string) => {
      setIdentifier(text);
      setEntersCode(false);
    }),
    setPassword: change(setPassword),
    setCode: change(setCode),
    setMode: change(setMode),
    changeIdentifier: change(() => {
      forgetSentCode();
      setEntersCode(false);
    }),
    passwordLogin,
    sendCode,
    verifyCode,
    runLoginAction,
    setFault,
  };

  /** A fault is over as soon as the user does something about it. */
  function change<Given extends unknown[]>(set: (...given: Given) => void) {
    return (...given: Given) => {
      setFault(undefined);
      set(...given);
    };
  }
}

export type SignIn = ReturnType<typeof useSignIn>;

/** Nothing went wrong: the user closed a question, or another window has signed in meanwhile. */
export const isQuiet = (error: unknown): boolean =>
  isAuthChallengeCancelled(error) || error instanceof SessionBoundaryError;
