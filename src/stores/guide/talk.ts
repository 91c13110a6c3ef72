import { plainAnswer } from "#shared/plain-answer.ts";
import { plainRecord } from "#shared/readers.ts";
import { i18n, t } from "#src/i18n/onboarding.ts";
import { factLeft, firstTool, planOf, withGuideConnectedFocus } from "#src/services/guide/connected-focus.ts";
import {
  guideCharacter,
  type GuideContext,
  guideHint,
  guideLanguageDirective,
} from "#src/services/guide/instructions.ts";
import {
  type GuideProfileUpdate,
  guideUpdateForQuestion,
  isEmptyUpdate,
  withGuideActivitySkip,
} from "#src/services/guide/profile-update.ts";
import {
  type GuideTurn,
  interpretTypedGuideAnswer,
  plainTypedAnswer,
  typedBridgeReply,
  type TypedGuideAnswer,
} from "#src/services/guide/typed-answer.ts";
import { groundedGuideName, legacyGuideName } from "#src/services/guide/typed-names.ts";
import { httpStatusOf, type LocalServerClient, type OnboardingTurn } from "#src/services/local-server/index.ts";
import { isOnboardingApiUnsupportedError } from "#src/services/local-server/domains/onboarding.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient, makeConnectionGuard } from "../connection/index.ts";
import { resolveAgentDisplayName, useWorkspaceStore } from "../workspace/index.ts";
import { isFirstTalkFinished, noteFirstTalk } from "./finished.ts";
import { assistantNameFrom, namesIn, nicknameFrom, withNames } from "./names.ts";
import { olderStep, readOlderReply } from "./older.ts";
import { type GuideQuestion, type GuideReply, type GuideStep, readLedReply } from "./reply.ts";
import { forgetUnfinished, keepUnfinished, type KnownTalk, unfinishedTalk } from "./unfinished.ts";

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

/**
 * Where the talk of a device with its owner stands. A device that has none yet begins one; one that has lost it goes on
 * from what is `known` of it here.
 */
export async function readGuide(
  client: LocalServerClient,
  known: KnownTalk | undefined = unfinishedTalk(client.deviceSn),
): Promise<OnboardingTurn> {
  const { deviceSn } = client;
  const asked = { language: guideLanguage(), edition: getRegion(), device_sn: deviceSn };
  const resumed = known && { step: known.step, answers: known.extracted, context: known.context };
  const turn = await client.startOnboardingSession({ ...asked, ...(resumed && { resume_state: resumed }) });
  noteFirstTalk(deviceSn, turn["completed"] === true);
  return turn;
}

/**
 * How a device begins with an owner with whom it has never talked, or not to the end. Undefined when that is over. Fails
 * for older ones, which have no such talk.
 */
export async function firstTalkDue(client: LocalServerClient): Promise<"prepare" | "conversation" | undefined> {
  if (isFirstTalkFinished(client.deviceSn)) return undefined;
  const turn = await readGuide(client);
  if (turn["completed"] === true) return undefined;
  const { question } = plainRecord(turn.conversation) ?? {};
  // The names are settled as soon as the talk opens.
  const isNew = question ? question === "userName" || question === "assistantName" : isEmpty(namesIn(turn.context));
  return isNew ? "prepare" : "conversation";
}
const isEmpty = (names: object) => Object.keys(names).length === 0;

/** The device then begins anew, and asks all of its questions. */
export async function forgetGuide(client: LocalServerClient): Promise<void> {
  const { session_id } = await readGuide(client);
  await client.deleteOnboardingSession(session_id);
  forgetUnfinished(client.deviceSn);
  noteFirstTalk(client.deviceSn, false);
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
  noteFirstTalk(client.deviceSn, true);
}

/**
 * Tells the device that the talk is finished. With the same key again it changes nothing. "open": the device still waits
 * for an answer, or has forgotten the talk.
 */
export async function completeGuide(client: LocalServerClient, id: string): Promise<"completed" | "open" | "unknown"> {
  try {
    await client.completeOnboardingSession(id, { idempotency_key: `complete-${id}` });
    noteFirstTalk(client.deviceSn, true);
    return "completed";
  } catch (error) {
    if (isOnboardingApiUnsupportedError(error) || httpStatusOf(error) === 404) return "open";
    if (httpStatusOf(error) !== 409) return "unknown";
  }
  try {
    if ((await client.getOnboardingSession(id))["completed"] !== true) return "open";
    noteFirstTalk(client.deviceSn, true);
    return "completed";
  } catch (error) {
    return httpStatusOf(error) === 404 ? "open" : "unknown";
  }
}

/** What the device has just heard: an answer to a question, or what the user doesn't want to answer. */
type Said = { answered?: GuideStep; skipped?: readonly GuideQuestion[] | undefined };

/** One talk with one device, as long as the page works with it. The device asks, judges and remembers. */
export class GuideTalk {
  readonly #deviceSn: string;
  readonly #isOver: () => boolean;
  readonly #nickname: string | undefined;
  readonly #connectors: () => readonly string[];
  #turn: OnboardingTurn | undefined;
  #reply: GuideReply | undefined;
  #sent: { step: GuideStep; answer: string; key: string } | undefined;
  #saving: { update: string; key: string } | undefined;
  #understood: { step: GuideStep; text: string; answer: TypedGuideAnswer } | undefined;
  #lacksUpdates = false;
  readonly #misses = new Map<GuideStep, number>();
  readonly #history: GuideTurn[] = [];

  /** `connectors`: what the user has connected by now. */
  constructor(deviceSn: string, accountName?: string, connectors: () => readonly string[] = () => []) {
    this.#deviceSn = deviceSn;
    this.#isOver = makeConnectionGuard(deviceSn);
    this.#nickname = nicknameFrom(accountName);
    this.#connectors = connectors;
  }

  get id(): string {
    return this.#turn?.session_id ?? "";
  }

  get isOver(): boolean {
    return this.#isOver();
  }

  /** Begins, or goes on where the device stands. Who the two are is settled without a question where that can be. */
  async open(): Promise<GuideReply> {
    const known = this.#turn;
    const turn = await this.#ask((client) => readGuide(client, known));
    this.#turn = undefined;
    let reply = this.#take(turn);
    if (reply.isLed && (reply.step === "userName" || reply.step === "assistantName"))
      reply = await this.#introduce(reply);
    return this.#greet(reply);
  }

  /** Says who the two are before the first question, and takes up a name that was told later. */
  #greet(reply: GuideReply, told?: string): GuideReply {
    const { step, prompt, profile } = reply;
    const { userName: user, assistantName: name } = profile;
    if (reply.isLed && step === "occupation") {
      const opening = user ? t("onboarding:guide.openingFor", { user, name }) : t("onboarding:guide.opening", { name });
      return this.#show({ ...reply, prompt: opening });
    }
    if (!told || step !== "workFocus") return reply;
    return this.#show({ ...reply, prompt: `${t("onboarding:guide.pleased", { user })}\n${prompt}` });
  }

  /** The device takes what a model has understood. Others want to hear the answer itself. */
  get takesUpdates(): boolean {
    return this.#reply?.isLed === true && !this.#lacksUpdates;
  }

  /** What a model has to know of the talk. */
  get context(): GuideContext | undefined {
    if (!this.#reply) return undefined;
    const { step: question, prompt, options, profile } = this.#reply;
    return { question, prompt, options, profile, connectors: this.#connectors(), language: guideLanguage() };
  }

  /** Says something. A device that has forgotten the talk hears first what was said until then. */
  async say(speak: () => Promise<GuideReply>): Promise<GuideReply> {
    const asked = this.#reply?.step;
    try {
      return await speak();
    } catch (error) {
      if (httpStatusOf(error) !== 404 || !this.#turn) throw error;
      const reply = await this.open();
      return reply.step === asked ? speak() : reply;
    }
  }

  /** An answer in somebody's own words. A model says what it means; without one the device judges it. */
  async hear(text: string): Promise<GuideReply> {
    const reply = this.#reply;
    if (!reply || reply.step === "done") return this.answer(text);
    const { step } = reply;
    if (reply.options.includes(text)) return this.#choose(step, text);
    const understood = (await this.#understand(text)) ?? plainTypedAnswer(text, step);
    this.#history.push({ role: "user", text });
    if (this.#isOver()) throw new GuideOverError();
    if (!understood) return this.answer(text);
    const update = this.accept({ ...understood.profile, skipped: understood.skipped }, text) ?? this.miss();
    if (!update) return this.#askOnce(reply, understood.followUp);
    const saved = this.takesUpdates ? this.save(update) : this.#tell(step, update, text);
    const next = await saved.catch((error: unknown) => {
      // The device can't use it, however often it hears it.
      if (httpStatusOf(error) === 400) return this.#askOnce(reply);
      throw error;
    });
    const { reply: words, next: meant } = understood;
    const bridge = typedBridgeReply(words, meant, next.step, guideLanguage());
    return bridge ? this.#show({ ...next, prompt: bridge }) : next;
  }

  /** What of an update belongs to the question on show. Names count only if they were said. Undefined for nothing. */
  accept(given: GuideProfileUpdate, said: string): GuideProfileUpdate | undefined {
    const reply = this.#reply;
    if (!reply || reply.step === "done") return undefined;
    const { step, profile } = reply;
    const { userName, assistantName, skipped, ...rest } = guideUpdateForQuestion(given, step);
    const names = {
      userName: groundedGuideName(said, userName),
      assistantName: groundedGuideName(said, assistantName),
    };
    const own = step === "userName" || step === "assistantName" ? undefined : rest[step]?.trim();
    const update: GuideProfileUpdate = {
      ...(names.userName && { userName: names.userName }),
      ...(names.assistantName && { assistantName: names.assistantName }),
      ...(own && { [step]: own }),
      ...(skipped?.includes(step) && !own && { skipped: [step] }),
    };
    if (isEmptyUpdate(update)) return undefined;
    const connectors = this.#connectors();
    const whole = withGuideActivitySkip(update, profile, connectors.length > 0);
    return withGuideConnectedFocus(whole, { profile, connectors, language: guideLanguage() });
  }

  /** An answer has left the question open. The second time it is let go, with the update that says so. */
  miss(): GuideProfileUpdate | undefined {
    const step = this.#reply?.step ?? "done";
    const misses = (this.#misses.get(step) ?? 0) + 1;
    this.#misses.set(step, misses);
    return misses < 2 || step === "done" ? undefined : { skipped: [step] };
  }

  /** Saves what a model has understood. The same again goes under its key, so that the device takes it once. */
  async save(update: GuideProfileUpdate): Promise<GuideReply> {
    const { skipped, ...profile } = update;
    const text = JSON.stringify(update);
    if (this.#saving?.update !== text) this.#saving = { update: text, key: crypto.randomUUID() };
    const { key } = this.#saving;
    const body = { profile, ...(skipped?.length && { skipped }), idempotency_key: key };
    const known = this.#reply?.profile.assistantName;
    try {
      const turn = await this.#ask((client) => client.submitOnboardingRealtimeUpdate(this.id, body));
      this.#saving = undefined;
      const next = this.#take(turn, { skipped });
      const { assistantName } = next.profile;
      if (assistantName && assistantName !== known) this.#rename(assistantName);
      return profile.userName || profile.assistantName ? this.#greet(next, profile.userName) : next;
    } catch (error) {
      if (!isOnboardingApiUnsupportedError(error)) throw error;
      this.#lacksUpdates = true;
      const { step } = this.#reply ?? (await this.open());
      return this.#tell(step, update, step === "done" ? "" : (update[step] ?? ""));
    }
  }

  /** One of the answers that were offered. A task that has got more by it is saved as it then is. */
  #choose(step: GuideQuestion, text: string): Promise<GuideReply> {
    const isTask = step === "workFocus" && this.takesUpdates && !plainAnswer(text);
    const update = isTask ? this.accept({ workFocus: text }, text) : undefined;
    return update && update.workFocus !== text ? this.save(update) : this.answer(text);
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

  async #understand(text: string): Promise<TypedGuideAnswer | undefined> {
    const { context } = this;
    if (!context) return undefined;
    const { question: step } = context;
    if (this.#understood?.step === step && this.#understood.text === text) return this.#understood.answer;
    const answer = await interpretTypedGuideAnswer({
      instructions: guideCharacter(context),
      hint: guideHint(context),
      history: this.#history,
      text,
      languageDirective: guideLanguageDirective(context.language),
    }).catch(() => undefined);
    if (answer) this.#understood = { step, text, answer };
    return answer;
  }

  /** A device that takes one answer at a time hears it in words. */
  #tell(step: GuideStep, update: GuideProfileUpdate, text: string): Promise<GuideReply> {
    if (step !== "done" && update.skipped?.includes(step)) return this.answer(t("onboarding:guide.ratherNot"));
    const own = step === "done" ? undefined : update[step];
    const reply = this.#reply;
    // A name answers no other question. Only a device that leaves the names to us can take it now.
    const name = (["userName", "assistantName"] as const).find((one) => update[one]);
    if (!own && name && reply)
      return reply.isLed ? Promise.resolve(this.#askOnce(reply)) : this.#keepName(name, update[name] ?? "");
    return this.answer(own ?? text);
  }

  /** An easier question about the same thing. */
  #askOnce(reply: GuideReply, followUp = ""): GuideReply {
    const name = reply.profile.assistantName || DEFAULT_ASSISTANT_NAME;
    const tool = reply.step === "workFocus" ? firstTool(this.#connectors()) : undefined;
    const easier = tool
      ? t("onboarding:guide.easier.workFocusTool", { tool })
      : t(`onboarding:guide.easier.${reply.step as GuideQuestion}`, { name });
    return this.#show({ ...reply, prompt: followUp.trim() || easier });
  }

  #show(reply: GuideReply): GuideReply {
    this.#reply = reply;
    return reply;
  }

  /** The agent goes by its new name everywhere. It does without when the device doesn't take it. */
  #rename(name: string): void {
    void useWorkspaceStore.getState().renameAgent(MAIN, name);
  }

  async #ask<T>(call: (client: LocalServerClient) => Promise<T>): Promise<T> {
    const client = getCurrentLocalServerClient();
    if (!client || this.#isOver()) throw new GuideOverError();
    const answer = await call(client);
    if (this.#isOver()) throw new GuideOverError();
    return answer;
  }

  #take(turn: OnboardingTurn, { answered, skipped }: Said = {}): GuideReply {
    if (this.#turn && turn.session_id !== this.id) throw new Error("onboarding session response is out of scope");
    const given = readLedReply(turn) ?? readOlderReply(turn, answered);
    const reply = { ...given, prompt: this.#promptOf(given, skipped) };
    this.#turn = turn;
    keepUnfinished(this.#deviceSn, turn);
    this.#history.push({ role: "assistant", text: reply.prompt });
    return this.#show(reply);
  }

  /** Where the user has connected a tool, the first task may be there, and the end names both. It proposes nothing that was declined. */
  #promptOf({ step, prompt, profile, isLed }: GuideReply, skipped?: readonly GuideQuestion[]): string {
    const connectors = this.#connectors();
    const tool = firstTool(connectors);
    if (tool && step === "workFocus") return t("onboarding:guide.ask.workFocusTool", { tool });
    if (step !== "done") return prompt;
    const fact = isLed ? factLeft(profile, skipped) : undefined;
    if (fact !== undefined) return fact ? t("onboarding:guide.factClosing", { fact }) : t("onboarding:guide.done");
    const plan = planOf({ profile, connectors, language: guideLanguage() });
    return plan ? t("onboarding:guide.connectedClosing", { plan }) : prompt;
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
    return this.#take(turn, { answered: step });
  }

  /** The account says what the user is called, and the assistant has a name already. */
  async #introduce({ profile, step }: GuideReply): Promise<GuideReply> {
    const main = await this.#ask((client) => client.getAgent(MAIN)).catch((error: unknown) => {
      if (error instanceof GuideOverError) throw error;
      return undefined;
    });
    // As the agent is called everywhere else.
    const known = assistantNameFrom(resolveAgentDisplayName(MAIN, main?.name));
    const assistantName = profile.assistantName || known || DEFAULT_ASSISTANT_NAME;
    const userName = profile.userName || (step === "userName" ? this.#nickname : undefined);
    const unnamed = step === "userName" ? { skipped: ["userName"] } : {};
    // The device has its own idea of names. What it doesn't take gives way, so that the talk begins in any case.
    const names = [...new Set([assistantName, DEFAULT_ASSISTANT_NAME])];
    const tries = [
      ...(userName ? names.map((name) => ({ profile: { userName, assistantName: name } })) : []),
      ...names.map((name) => ({ profile: { assistantName: name }, ...unnamed })),
    ];
    try {
      return this.#take(await this.#firstTaken(tries));
    } catch (error) {
      if (!isOnboardingApiUnsupportedError(error)) throw error;
      this.#lacksUpdates = true;
    }
    let reply = this.#reply ?? (await this.open());
    const rather = t("onboarding:guide.ratherNot");
    if (reply.step === "userName") reply = await this.#say("userName", userName ?? rather);
    if (reply.step === "userName") reply = await this.#say("userName", rather);
    for (const name of names) if (reply.step === "assistantName") reply = await this.#say("assistantName", name);
    return reply;
  }

  /** The answer to the first of these that the device can use. */
  async #firstTaken([update, ...others]: readonly object[]): Promise<OnboardingTurn> {
    try {
      return await this.#ask((client) =>
        client.submitOnboardingRealtimeUpdate(this.id, { ...update, idempotency_key: crypto.randomUUID() }),
      );
    } catch (error) {
      if (httpStatusOf(error) !== 400 || !others.length) throw error;
      return this.#firstTaken(others);
    }
  }

  /** An older device only keeps what it is told about the names. */
  async #keepName(step: "userName" | "assistantName", answer: string): Promise<GuideReply> {
    const turn = this.#turn;
    if (!turn) return this.open();
    const isPutOff = answer === t("onboarding:guide.ratherNot") || plainAnswer(answer) === "refused";
    const given = isPutOff ? undefined : legacyGuideName(answer, step);
    const name = isPutOff && step === "assistantName" ? DEFAULT_ASSISTANT_NAME : given;
    if (!isPutOff && !name) return this.#reply ? this.#askOnce(this.#reply) : this.open();
    const names = { ...namesIn(turn.context), ...(name ? { [step]: name } : { isUserNameDeferred: true }) };
    const next = await this.#ask((client) =>
      client.updateOnboardingSessionState(this.id, {
        step: turn.step,
        answers: turn.extracted,
        context: withNames(turn.context, names),
      }),
    );
    if (step === "assistantName" && name) this.#rename(name);
    return this.#take(next);
  }
}
