import type { Reply } from "./serve.ts";

/** What becomes of the answer to a request that has run. */
export type LostAnswer =
  /** The connection closes without one. */
  | "lost-answer"
  /** A gateway on the way has given up waiting, and answers in its place. */
  | "gave-up";

/** What comes in place of the answer; undefined for every other fault. */
export function inPlaceOfAnswer(fault: unknown): Reply | "cut" | undefined {
  if (fault === "lost-answer") return "cut";
  return fault === "gave-up" ? { status: 504, bytes: "<h1>504 Gateway Time-out</h1>" } : undefined;
}

/** Faults that the next fitting request meets, each once. */
export class Faults<Fault> {
  readonly #planned: { method: string; path: string; fault: Fault }[] = [];

  /**
   * `request` is "METHOD /path" as in the route table, where a segment like ":id" fits any; a path that ends with "*" fits
   * everything below. The result takes it back, if nothing has met it.
   */
  next(request: string, fault: Fault): () => void {
    const [method = "", path = ""] = request.split(" ");
    const plan = { method, path, fault };
    this.#planned.push(plan);
    return () => {
      const at = this.#planned.indexOf(plan);
      if (at >= 0) this.#planned.splice(at, 1);
    };
  }

  take(method: string, path: string): Fault | undefined {
    const at = this.#planned.findIndex(
      (plan) =>
        plan.method === method &&
        (plan.path.endsWith("*") ? path.startsWith(plan.path.slice(0, -1)) : fits(plan.path, path)),
    );
    return at < 0 ? undefined : this.#planned.splice(at, 1)[0]?.fault;
  }
}

function fits(planned: string, path: string): boolean {
  const segments = path.split("/");
  const wanted = planned.split("/");
  return wanted.length === segments.length && wanted.every((part, at) => part.startsWith(":") || part === segments[at]);
}
