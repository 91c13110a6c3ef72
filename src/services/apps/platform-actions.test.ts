import { expect, test } from "vitest";
import { LocalHttpError, LocalServerError } from "#src/services/local-server/errors.ts";
import {
  classifyAppPlatformError,
  listPlatformActionParams,
  orderPending,
  parseAppPlatformPending,
  revokeAppGrants,
} from "./platform-actions.ts";

const lineOf = ({ source, key, value }: ReturnType<typeof listPlatformActionParams>[number]) =>
  `${source}|${key}|${JSON.stringify(value)}`;

test.each<[string, unknown, string[]]>([
  [
    "what is changed first, however it was sent",
    { query: { a: 1 }, path: { id: 7 }, body: "x" },
    ["path|id|7", 'body||"x"', "query|a|1"],
  ],
  ["a tool's own arguments", { path: "/a", size: 3 }, ['|path|"/a"', "|size|3"]],
  ["nothing", null, []],
  ["an empty record", {}, []],
  ["a bare value", "all", ['||"all"']],
])("the values of an action: %s", (_, params, lines) => {
  expect(listPlatformActionParams(params).map(lineOf)).toEqual(lines);
});

const asked = (id: string, more: object = {}) =>
  parseAppPlatformPending({ id, app: "a", action: "b", ...more }) as NonNullable<
    ReturnType<typeof parseAppPlatformPending>
  >;

test("the most urgent request comes first, and what is on screen stays there", () => {
  const all = [
    asked("never"),
    asked("late", { expires_at: "2027-01-01T12:00:00Z" }),
    asked("soon", { expires_at: "2027-01-01T10:00:00Z" }),
  ];
  expect(orderPending(all).map(({ id }) => id)).toEqual(["soon", "late", "never"]);
  expect(orderPending(all, "never").map(({ id }) => id)).toEqual(["never", "soon", "late"]);
  expect(asked("x", { kind: "Grant", status: "", via: "tv", irreversible: "yes" })).toMatchObject({
    kind: "confirm",
    status: "open",
    irreversible: true,
  });
  expect(parseAppPlatformPending({ id: "1", app: "a" })).toBeUndefined();
});

const refused = (code: string, status: number) =>
  new LocalServerError(status, "", undefined, status, "t", undefined, undefined, code);
test.each([
  ["always_not_allowed", refused("always_not_allowed", 422), "alwaysNotAllowed"],
  ["settled elsewhere", refused("already_decided", 409), "gone"],
  ["another word with the same status", refused("broken", 409), "failed"],
  ["a bare 409", new LocalHttpError(409), "gone"],
  ["a bare 403", new LocalHttpError(403), "forbidden"],
  ["no answer", new Error("x"), "failed"],
])("a decision that fails: %s", (_, error, failure) => {
  expect(classifyAppPlatformError(error, "write")).toBe(failure);
});

test.each([
  ["taken back elsewhere", [404], true],
  ["taken back elsewhere, beside one that stands", [404, 500], false],
])("what an app was always allowed: %s", async (_, statuses, isOver) => {
  const grants = statuses.map((status) => ({ id: String(status), app: "a", action: "b" }));
  const rawFetch = async ({ path, method }: { path: string; method?: string }) => {
    if (method === "DELETE") throw new LocalHttpError(Number(path.split("/").at(-1)));
    return { grants };
  };
  expect(await revokeAppGrants({ rawFetch } as never, "a")).toBe(isOver);
});
