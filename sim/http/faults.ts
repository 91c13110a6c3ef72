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
