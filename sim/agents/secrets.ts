import type { Random } from "#shared/random.ts";

/** Secrets as agents print them. They are put together here, so that nobody finds one in this repository. */

const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
const some = (random: Random, count: number, letters = LETTERS) =>
  Array.from({ length: count }, () => letters[random(letters.length)]).join("");
/** With at least one letter and one digit. */
const mixed = (random: Random, count: number) => `a1${some(random, count - 2)}`;

export type Planted = {
  /** As it stands in a text. */
  text: string;
  /** What may not be left of it. */
  secret: string;
};

const part = (random: Random, count: number) => `eyJ${some(random, count)}`;
const kinds: ((random: Random) => Planted)[] = [
  ...["sk-", "ghp_", "glpat-", "github_pat_", "xoxb-", "hf_", "npm_"].map((beginning) => (random: Random) => {
    const secret = mixed(random, 40);
    return { text: `export KEY="${beginning}${secret}"`, secret };
  }),
  (random) => {
    const secret = some(random, 16, "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567");
    return { text: `id ${["AK", "IA", secret].join("")} of the cloud`, secret };
  },
  (random) => {
    const secret = some(random, 60);
    return { text: `token ${part(random, 30)}.${part(random, 200)}.${secret}`, secret };
  },
  (random) => {
    const secret = mixed(random, 24);
    return { text: `DATABASE_URL=postgres://admin:${secret}@db.example.com/main`, secret };
  },
  (random) => {
    const secret = mixed(random, 20);
    return { text: `{"api_key": "${secret}", "region": "eu"}`, secret };
  },
  (random) => {
    const secret = mixed(random, 10);
    return { text: `password: ${secret}`, secret };
  },
  (random) => {
    const secret = mixed(random, 48);
    return { text: `curl -H "Authorization: Bearer ${secret}"`, secret };
  },
  (random) => {
    const lines = Array.from({ length: 4 }, () => some(random, 64));
    const armour = (word: string) => `-----${word} PRIVATE KEY-----`;
    return { text: [armour("BEGIN"), ...lines, armour("END")].join("\n"), secret: lines[2] ?? "" };
  },
  (random) => {
    // A terminal has wrapped it.
    const [begin, secret] = [mixed(random, 12), mixed(random, 30)];
    return { text: `ghp_${begin}\n${secret}`, secret };
  },
];

export const plantedSecret = (random: Random): Planted =>
  (kinds[random(kinds.length)] as (random: Random) => Planted)(random);
