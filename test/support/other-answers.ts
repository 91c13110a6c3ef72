import { type Random } from "#shared/random.ts";
import type { Reply } from "#sim/http/serve.ts";

/** Another answer than the one that was expected. */
export type Twist = {
  name: string;
  apply: (reply: Reply) => Reply | "cut";
  /** Nobody can know from it what there is. */
  tellsNothing?: true;
};

const page = (status: number, words: string): Reply => ({
  status,
  headers: { "content-type": "text/html" },
  bytes: `<html><body>${words}</body></html>`,
});

/** How services say that they don't do something, in forms that aren't all ours. */
const REFUSALS: readonly (readonly [name: string, reply: Reply])[] = [
  ["is a page", page(200, "Sign in")],
  ["failed", page(500, "Internal error")],
  ["leads elsewhere", { status: 302, headers: { location: "/sign-in" } }],
  ["is a refusal in another form", { status: 200, json: { error: { reason: "not_today" } } }],
  ["is a refusal that looks like a success", { status: 200, json: { success: false, message: "Not today" } }],
  ["is a code alone", { status: 200, json: { code: 50_000 } }],
];

export const refusalBy = (random: Random) => REFUSALS[random(REFUSALS.length)]!;

const wholes: Twist[] = [
  ...REFUSALS.map(([name, reply]): Twist => ({ name, apply: () => reply, tellsNothing: true })),
  { name: "is empty", apply: () => ({ status: 204 }) },
  { name: "has no data", apply: (reply) => ({ ...reply, json: { ...(reply.json as object), data: null } }) },
  {
    name: "ends within a letter",
    tellsNothing: true,
    apply: ({ json, ...reply }) => ({
      ...reply,
      bytes: Buffer.from(`${JSON.stringify(json).slice(0, -2)}ü`).subarray(0, -1),
    }),
  },
  { name: "is lost", apply: () => "cut", tellsNothing: true },
];

const GONE = Symbol("gone");
const changes: [name: string, change: (value: unknown) => unknown][] = [
  ["is missing", () => GONE],
  ["is null", () => null],
  [
    "is of another kind",
    (value) => {
      if (typeof value === "number") return String(value);
      if (typeof value === "string") return Number.isFinite(Number(value)) ? Number(value) : 7;
      return Array.isArray(value) ? {} : [];
    },
  ],
  [
    "is strange",
    (value) => {
      if (typeof value === "number") return value > 1 ? -value : 1e17;
      if (typeof value === "string") return "something_new";
      return Array.isArray(value) ? [null, ...(value as unknown[]), ...(value as unknown[])] : !value;
    },
  ],
];

type Member = [holder: object, key: string];

/** All members of an answer, by the names that lead there. Rows of a list have one name. */
function membersOf(value: unknown, name = "", found = new Map<string, Member[]>()): Map<string, Member[]> {
  if (typeof value !== "object" || value === null) return found;
  for (const [key, member] of Object.entries(value)) {
    const own = Array.isArray(value) ? `${name}[]` : `${name}.${key}`;
    const members = found.get(own) ?? [];
    members.push([value, key]);
    found.set(own, members);
    membersOf(member, own, found);
  }
  return found;
}

/** Changes one member of the answer, in all of its rows or in the first one. */
function memberTwist(json: unknown, random: Random): Twist {
  const names = [...membersOf(json).keys()];
  const name = names[random(names.length || 1)] ?? "";
  const [how, change] = changes[random(changes.length)]!;
  const isInAll = random(2) === 0;
  return {
    name: `${name} ${how}${isInAll || !name.includes("[]") ? "" : " in its first row"}`,
    apply(reply) {
      const changed = structuredClone(reply.json);
      const members = membersOf(changed).get(name) ?? [];
      for (const [holder, key] of isInAll ? members : members.slice(0, 1)) {
        const value = change(Reflect.get(holder, key));
        if (value === GONE) Reflect.deleteProperty(holder, key);
        else Reflect.set(holder, key, value);
      }
      return { ...reply, json: changed };
    },
  };
}

/** Mostly one part of it is otherwise, now and then the whole. */
export const twistBy = (json: unknown, random: Random): Twist =>
  random(8) ? memberTwist(json, random) : wholes[random(wholes.length)]!;
