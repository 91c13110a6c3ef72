import type { ImportConnection } from "#shared/agent-context.ts";
import { snKey } from "#shared/device-serial.ts";

const ANSWER_MS = 15_000;

/** Asks the main window's page for sessions of devices: the host keeps none, and they last an hour. */
export class DeviceSessions {
  readonly #tell: (deviceSn: string) => boolean;
  readonly #asked = new Map<
    string,
    { answer: Promise<ImportConnection | undefined>; settle: (given?: ImportConnection) => void }
  >();

  /** `tell` answers false when there is no page that could be asked. */
  constructor(tell: (deviceSn: string) => boolean) {
    this.#tell = tell;
  }

  ask(deviceSn: string): Promise<ImportConnection | undefined> {
    const key = snKey(deviceSn);
    const asked = this.#asked.get(key);
    if (asked) return asked.answer;
    const { promise, resolve } = Promise.withResolvers<ImportConnection | undefined>();
    const timer = setTimeout(resolve, ANSWER_MS, undefined);
    const answer = promise.finally(() => {
      clearTimeout(timer);
      this.#asked.delete(key);
    });
    this.#asked.set(key, { answer, settle: resolve });
    if (!this.#tell(deviceSn)) resolve(undefined);
    return answer;
  }

  give(deviceSn: string, given: ImportConnection | undefined): void {
    this.#asked.get(snKey(deviceSn))?.settle(given);
  }
}
