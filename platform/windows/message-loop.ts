import { Elsewhere, inThread } from "../common/elsewhere.ts";
import type { HeldEvents, TrayLook } from "../common/helped-services.ts";
import { kernel32, user32 } from "./libraries.ts";

/** On everything that this application sends in place of a device. */
export const MARK = 0x544f4c56;

/** A key or a button as the device sent it, or a program in its place. */
export type RawInput = { isMarked: boolean; time: number } & (
  | { kind: "down" | "up"; code: number; text?: string }
  | { kind: "wheel" | "click" | "move" }
);

export type LoopCalls = {
  /** Its own, which is never seen. To be asked for first. */
  window(): number;
  /** "all" has the movements of the mouse, too, of which there are very many. */
  hearInput(what: "nothing" | "presses" | "all"): boolean;
  /** Answers when all that was touched before has been told. */
  settle(): void;
  /** Tells when another window comes forward, when the keys go elsewhere, and when a menu takes them. */
  watchWindows(isOn: boolean): void;
  watchClipboard(): void;
  copy(text: string): boolean;
  claimKey(id: number, held: number, key: number): boolean;
  releaseKey(id: number): void;
  /** Tells when the user's session ends, before other programs hear of it, and has that wait until this one has ended. */
  holdSession(): void;
  /** Answers whether there is a place for it. */
  showTray(look: TrayLook): boolean;
  hideTray(): void;
  end(): void;
};

export type LoopEvents = HeldEvents & {
  input(event: RawInput): void;
  front(): void;
  focus(window: number, object: number, child: number): void;
  menu(isOpen: boolean): void;
  clipboard(): void;
};

/** Told to the thread's window: something was asked for. */
export const ASKED = 0x8001;
const post = user32.func("bool __stdcall PostMessageW(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)") as (
  window: number,
  message: number,
  w: number,
  l: number,
) => boolean;

const endProcess = kernel32.func("bool __stdcall TerminateProcess(intptr_t process, uint32_t code)");
const THIS_PROCESS = -1;

export type MessageLoop = Elsewhere<LoopCalls, LoopEvents>;

/** Starts the thread to which the system tells what happens. */
export async function messageLoop(): Promise<MessageLoop> {
  // A process that ends waits for its threads, and they for the system or for a program that stands still.
  process.once("exit", (code) => void endProcess(THIS_PROCESS, code));
  let window = 0;
  const wake = () => {
    if (window) post(window, ASKED, 0, 0);
  };
  const thread: MessageLoop = new Elsewhere(inThread(import.meta.dirname, "message-loop", wake));
  window = await thread.ask("window");
  return thread;
}
