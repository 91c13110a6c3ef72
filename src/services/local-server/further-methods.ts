import type { LocalServerCore } from "./core.ts";
import type { FurtherMethods } from "./domains/further.ts";
import { requestScope } from "./request-scope.ts";

/**
 * Any method that somebody asks for stands there at once; its code comes with the first call. None of them is listed, so
 * whoever changes some methods of a client takes the client as the prototype of the new object in place of copying it.
 */
export function furtherMethods(core: LocalServerCore): FurtherMethods {
  let loading: Promise<FurtherMethods> | undefined;
  const load = () => {
    loading ??= import("./domains/further.ts").then(
      ({ createFurtherDomains }) => createFurtherDomains(core),
      (error: unknown) => {
        loading = undefined;
        throw error;
      },
    );
    return loading;
  };
  const method =
    (name: keyof FurtherMethods) =>
    async (...args: never[]) => {
      const { requireCurrent } = requestScope(core);
      const methods = await load();
      requireCurrent();
      return (methods[name] as (...args: never[]) => unknown)(...args);
    };
  return new Proxy({} as FurtherMethods, {
    get: (known, name) => {
      // Who awaits an object looks whether it's a promise.
      if (name in known || typeof name === "symbol" || name === "then") return Reflect.get(known, name) as unknown;
      return Object.assign(known, { [name]: method(name as keyof FurtherMethods) })[name as keyof FurtherMethods];
    },
  });
}
