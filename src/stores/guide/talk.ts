import { i18n, t } from "#src/i18n/onboarding.ts";
import { httpStatusOf, type LocalServerClient, type OnboardingTurn } from "#src/services/local-server/index.ts";
import { isOnboardingApiUnsupportedError } from "#src/services/local-server/domains/onboarding.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient, makeConnectionGuard } from "../connection/index.ts";
import { useWorkspaceStore } from "../workspace/index.ts";
import { assistantNameIn, namesIn, nicknameFrom, userNameIn, withNames } from "./names.ts";
import { olderStep, readOlderReply } from "./older.ts";
import { type GuideReply, type GuideStep, readLedReply } from "./reply.ts";

/** The assistant of a device that the user hasn't named. */
export const DEFAULT_ASSISTANT_NAME = "Tolv";
const MAIN = "main";

/** The page works with another device or account by now: the answer is nobody's. */
export class GuideOverError extends Error {
  override readonly name = "GuideOverError";

  constructor() {
    super("onboarding conversation scope changed");
  }
}

export const guideLanguage = (): string => i18n.resolvedLanguage ?? i18n.language;

/** Where the talk of a device with its owner stands. A device that has none yet begins one. */
export const readGuide = (client: LocalServerClient): Promise<OnboardingTurn> =>
  client.startOnboardingSession({ language: guideLanguage(), edition: getRegion(), device_sn: client.deviceSn });

/** The device then begins anew, and asks all of its questions. */
export async function forgetGuide(client: LocalServerClient): Promise<void> {
  const { session_id } = await readGuide(client);
  await client.deleteOnboardingSession(session_id);
}

/** The owner doesn't want to talk now, nor to be asked again. What was said until then stays. */
export async function endGuide(client: LocalServerClient): Promise<void> {
  const { session_id, extracted, context, completed } = await readGuide(client);
  if (completed === true) return;
  const answer = await client.updateOnboardingSessionState(session_id, {
    step: "done",
    answers: extracted,
    context,
    completed: true,
  });
  if (answer["completed"] !== true) throw new Error("onboarding completion was not acknowledged");
}

/**
 * Tells the device that the talk is finished. With the same key again it changes nothing. "open": the device still waits
 * for an answer, or has forgotten the talk.
 */
export async function completeGuide(client: LocalServerClient, id: string): Promise<"completed" | "open" | "unknown"> {
  try {
    await client.completeOnboardingSession(id, { idempotency_key: `complete-${id}` });
    return "completed";
  } catch (error) {
    if (isOnboardingApiUnsupportedError(error) || httpStatusOf(error) === 404) return "open";
    if (httpStatusOf(error) !== 409) return "unknown";
  }
  try {
    return (await client.getOnboardingSession(id))["completed"] === true ? "completed" : "open";
  } catch (error) {
    return httpStatusOf(error) === 404 ? "open" : "unknown";
  }
}

/** One talk with one device, as long as the page works with it. The device asks, judges and remembers. */
export class GuideTalk {
  readonly #isOver: () => boolean;
  readonly #nickname: string | undefined;
  #turn: OnboardingTurn | undefined;
  #reply: GuideReply | undefined;
  #sent: { step: GuideStep; answer: string; key: string } | undefined;

  constructor(deviceSn: string, accountName?: string) {
    this.#isOver = makeConnectionGuard(deviceSn);
    this.#nickname = nicknameFrom(accountName);
  }

  get id(): string {
    return this.#turn?.session_id ?? "";
  }

  get isOver(): boolean {
    return this.#isOver();
  }

  /** Begins, or goes on where the device stands. Who the two are is settled without a question where that can be. */
  async open(): Promise<GuideReply> {
    this.#turn = undefined;
    let reply = this.#take(await this.#ask(readGuide));
    if (reply.isLed && (reply.step === "userName" || reply.step === "assistantName"))
      reply = await this.#introduce(reply);
    if (!reply.isLed || reply.step !== "occupation") return reply;
    const { userName: user, assistantName: name } = reply.profile;
    const prompt = user ? t("onboarding:guide.openingFor", { user, name }) : t("onboarding:guide.opening", { name });
    return { ...reply, prompt };
  }

  async answer(text: string): Promise<GuideReply> {
    const reply = this.#reply;
    if (!reply) return this.open();
    const { step } = reply;
    if (!reply.isLed && (step === "userName" || step === "assistantName")) return this.#keepName(step, text);
    return this.#say(step, text);
  }

  complete(): ReturnType<typeof completeGuide> {
    return this.#ask((client) => completeGuide(client, this.id));
  }

  async #ask<T>(call: (client: LocalServerClient) => Promise<T>): Promise<T> {
    const client = getCurrentLocalServerClient();
    if (!client || this.#isOver()) throw new GuideOverError();
    const answer = await call(client);
    if (this.#isOver()) throw new GuideOverError();
    return answer;
  }

  #take(turn: OnboardingTurn, answered?: GuideStep): GuideReply {
    if (this.#turn && turn.session_id !== this.id) throw new Error("onboarding session response is out of scope");
    const reply = readLedReply(turn) ?? readOlderReply(turn, answered);
    this.#turn = turn;
    this.#reply = reply;
    return reply;
  }

  /** An answer that got lost goes again under its key, so that the device hears it once. */
  async #say(step: GuideStep, answer: string): Promise<GuideReply> {
    if (this.#sent?.step !== step || this.#sent.answer !== answer)
      this.#sent = { step, answer, key: crypto.randomUUID() };
    const { key } = this.#sent;
    const turn = await this.#ask((client) =>
      client.submitOnboardingTurn(this.id, {
        answer,
        language: guideLanguage(),
        step: olderStep(step),
        options: [],
        idempotency_key: key,
      }),
    );
    this.#sent = undefined;
    return this.#take(turn, step);
  }

  /** The account says what the user is called, and the assistant has a name already. */
  async #introduce({ profile, step }: GuideReply): Promise<GuideReply> {
    const main = await this.#ask((client) => client.getAgent(MAIN)).catch((error: unknown) => {
      if (error instanceof GuideOverError) throw error;
      return undefined;
    });
    const assistantName = profile.assistantName || nicknameFrom(main?.name) || DEFAULT_ASSISTANT_NAME;
    const userName = profile.userName || (step === "userName" ? this.#nickname : undefined);
    const update = (given: object) =>
      this.#ask((client) =>
        client.submitOnboardingRealtimeUpdate(this.id, { ...given, idempotency_key: crypto.randomUUID() }),
      );
    const unnamed = { profile: { assistantName }, ...(step === "userName" && { skipped: ["userName"] }) };
    try {
      if (!userName) return this.#take(await update(unnamed));
      const named = update({ profile: { userName, assistantName } });
      return this.#take(
        await named.catch((error: unknown) => {
          // The device has its own idea of names.
          if (httpStatusOf(error) === 400 && !profile.userName) return update(unnamed);
          throw error;
        }),
      );
    } catch (error) {
      if (!isOnboardingApiUnsupportedError(error)) throw error;
    }
    let reply = this.#reply ?? (await this.open());
    const rather = t("onboarding:guide.ratherNot");
    if (reply.step === "userName") reply = await this.#say("userName", userName ?? rather);
    if (reply.step === "userName") reply = await this.#say("userName", rather);
    if (reply.step === "assistantName") reply = await this.#say("assistantName", assistantName);
    return reply;
  }

  /** An older device only keeps what it is told about the names. */
  async #keepName(step: "userName" | "assistantName", answer: string): Promise<GuideReply> {
    const turn = this.#turn;
    if (!turn) return this.open();
    const isPutOff = step === "userName" && answer === t("onboarding:guide.ratherNot");
    const name = step === "userName" ? userNameIn(answer) : assistantNameIn(answer);
    const names = { ...namesIn(turn.context), ...(isPutOff ? { isUserNameDeferred: true } : { [step]: name }) };
    const next = await this.#ask((client) =>
      client.updateOnboardingSessionState(this.id, {
        step: turn.step,
        answers: turn.extracted,
        context: withNames(turn.context, names),
      }),
    );
    // The agent goes by its new name everywhere. It does without when the device doesn't take it.
    if (step === "assistantName") void useWorkspaceStore.getState().renameAgent(MAIN, name);
    return this.#take(next);
  }
}
