import { once } from "node:events";
import type { CDPSession } from "playwright-core";

/** The debugger of one side of the application. */
export type Inspector = {
  send: (method: string, params?: object) => Promise<Record<string, unknown>>;
  /** Hears the events of this name. The result ends that. */
  listen: (event: string, hear: (params: Record<string, unknown>) => void) => () => void;
};

export const inspectorOfPage = (session: CDPSession): Inspector => ({
  send: (method, params) => session.send(method as "Runtime.evaluate", params as never) as never,
  listen(event, hear) {
    session.on(event as never, hear as never);
    return () => void session.off(event as never, hear as never);
  },
});

/** Of a Node process that was started with `--inspect=127.0.0.1:0`, by what it logged. */
export async function inspectorOfProcess(log: string): Promise<Inspector & { close: () => void }> {
  const [address] = /ws:\/\/\S+/.exec(log) ?? [];
  if (!address) throw new Error("the process has no debugger");
  const socket = new WebSocket(address);
  await once(socket, "open");
  const waiting = new Map<number, (answer: Record<string, unknown>) => void>();
  const listeners = new Map<string, (params: Record<string, unknown>) => void>();
  socket.addEventListener("message", ({ data }) => {
    const { id, result, method, params } = JSON.parse(data as string);
    if (id === undefined) listeners.get(method)?.(params);
    else waiting.get(id)?.(result);
    waiting.delete(id);
  });
  let asked = 0;
  return {
    send: (method, params = {}) =>
      new Promise((resolve) => {
        waiting.set(++asked, resolve);
        socket.send(JSON.stringify({ id: asked, method, params }));
      }),
    listen: (event, hear) => (listeners.set(event, hear), () => void listeners.delete(event)),
    // A process that a debugger holds doesn't end.
    close: () => socket.close(),
  };
}

export async function valueOf<Value>({ send }: Inspector, expression: string): Promise<Value> {
  const { result } = await send("Runtime.evaluate", { expression, returnByValue: true });
  return (result as { value: Value }).value;
}
