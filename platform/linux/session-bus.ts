import { Message, type MessageBus, MessageType, sessionBus } from "@jellybrick/dbus-next";
import { Scope } from "#shared/scope.ts";
import { withinTime } from "#shared/within-time.ts";

/** Nobody answers for a name that a closed program still has. */
const PATIENCE = 5000;

export type Call = {
  to: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
  body?: unknown[];
  patience?: number;
};
/** What an object of ours answers: the type of the answer and its values. */
export type Answer = { signature: string; body: unknown[] };
type Heard = { sender: string; path: string; interface: string; member: string; body: unknown[] };

/** The bus over which the programs of a desktop talk with each other. */
export class SessionBus {
  readonly #bus: MessageBus;
  /** Ends with the bus. */
  readonly life: Scope;

  private constructor(bus: MessageBus, life: Scope) {
    this.#bus = bus;
    this.life = life;
  }

  /** Fails where there is none. */
  static async connect(address?: string): Promise<SessionBus> {
    const bus = sessionBus(address === undefined ? {} : { busAddress: address });
    const life = new Scope();
    const connected = Promise.withResolvers<void>();
    bus.on("connect", () => connected.resolve());
    // The library knows this event and has no type for it. Unheard, it would end the process.
    (bus as NodeJS.EventEmitter).on("error", (error: Error) => {
      connected.reject(error);
      life.end();
    });
    const connection = (bus as unknown as { _connection: NodeJS.EventEmitter })._connection;
    connection.on("end", () => {
      connected.reject(new Error("the session bus has ended"));
      life.end();
    });
    await withinTime(PATIENCE, connected.promise, () => new Error("the session bus doesn't answer"));
    return new SessionBus(bus, life);
  }

  /** Others find this program under the name. */
  async own(name: string): Promise<void> {
    await this.#bus.requestName(name);
  }

  async call({ to, patience = PATIENCE, ...call }: Call): Promise<unknown[]> {
    const asked = this.#bus.call(new Message({ destination: to, ...call }));
    return (await withinTime(patience, asked, () => new Error(`${to} doesn't answer`)))?.body ?? [];
  }

  /** Answers whoever asks for an object of ours. What the function doesn't know is refused. */
  answer(path: string, answer: (interfaceName: string, member: string, body: unknown[]) => Answer | undefined): void {
    this.#bus.addMethodHandler((message: Message) => {
      if (message.path !== path) return false;
      const answered = answer(message.interface, message.member, message.body);
      if (answered) this.#bus.send(Message.newMethodReturn(message, answered.signature, answered.body));
      return answered !== undefined;
    });
  }

  tell(path: string, interfaceName: string, member: string, signature = "", body: unknown[] = []): void {
    this.#bus.send(Message.newSignal(path, interfaceName, member, signature, body));
  }

  /** Hears the signals that a rule of the bus lets through. */
  async hear(rule: string, hear: (signal: Heard) => void): Promise<void> {
    this.#bus.on("message", ({ type, sender, path, interface: from, member, body }: Message) => {
      if (type === MessageType.SIGNAL) hear({ sender, path, interface: from, member, body });
    });
    await this.match(rule);
  }

  /** Lets through more signals, which all who hear get. */
  async match(rule: string): Promise<void> {
    const bus = { to: "org.freedesktop.DBus", path: "/org/freedesktop/DBus", interface: "org.freedesktop.DBus" };
    await this.call({ ...bus, member: "AddMatch", signature: "s", body: [rule] });
  }

  end(): void {
    this.#bus.disconnect();
  }
}
