import { expect, test } from "vitest";
import { randomFrom } from "#shared/random.ts";
import { redactConnectorSecretText } from "#shared/redact-secrets.ts";
import { plantedSecret } from "#sim/agents/secrets.ts";
import { RedactStream } from "./redact-stream.ts";

function masked(text: string | Buffer, piece = Infinity): string {
  const bytes = Buffer.from(text as string);
  const stream = new RedactStream();
  const parts: Buffer[] = [];
  const step = Math.min(piece, bytes.length) || 1;
  for (let at = 0; at < bytes.length; at += step) parts.push(stream.push(bytes.subarray(at, at + step)));
  const whole = Buffer.concat([...parts, stream.end()]);
  expect(whole.length).toBe(bytes.length);
  return whole.toString("utf8");
}

const lineOf = (content: string, at: number) =>
  JSON.stringify({ at, role: "tool", content, nested: JSON.stringify({ content }) });

test("of 500 secrets in a long session none is left, and each of its lines can still be read", () => {
  const random = randomFrom(7);
  const secrets: string[] = [];
  const lines = Array.from({ length: 500 }, (_, at) => {
    const { text, secret } = plantedSecret(random);
    secrets.push(secret);
    const around = "The kitchen needs a new lamp, 光. ".repeat(random(60));
    return lineOf(`${around}${random(2) ? "\n" : " "}${text}\n${around}`, at);
  });
  const session = lines.join("\n");
  const result = masked(session, 65_536);
  expect(secrets.filter((secret) => result.includes(secret))).toEqual([]);
  // Nor is most of one.
  expect(secrets.filter((secret) => result.includes(secret.slice(-9)))).toEqual([]);
  const read = result.split("\n").map((line) => JSON.parse(line) as { at: number; nested: string });
  expect(read.map(({ at }) => at)).toEqual(lines.map((_, at) => at));
  for (const { nested } of read) JSON.parse(nested);
  expect(masked(session)).toBe(result);
  const begin = Buffer.from(session).subarray(0, 700_000);
  expect(masked(begin, 1)).toBe(masked(begin));
});

const key = (letters: string) => ["s", "k-", letters].join("");
const long = "a1B2c3D4e5F6g7H8i9J0k1L2";

test("whatever a password is made of, its line can still be read, however often it was stored in another", () => {
  const random = randomFrom(11);
  const letters = ["a", "B", "7", '"', "\\", "'", " ", "\n", "{", "}", ",", ":", "é", "`", "="];
  const some = (count: number) => Array.from({ length: count }, () => letters[random(letters.length)]).join("");
  const names = ["password", "api_key", "DB_PASS", "Cookie", "--token", "secret"];
  for (let go = 0; go < 3000; go++) {
    let line = `${some(random(9))}${names[random(names.length)]}${[": ", "=", '":"', " = '", ' "'][random(5)]}${some(random(40))}`;
    for (let level = random(4); level >= 0; level--) line = JSON.stringify({ [some(3)]: line, password: some(12) });
    const result = masked(line);
    expect(() => JSON.parse(result) as unknown, line).not.toThrow();
  }
});

test.each([
  "The token count is 123456789012, its password hint is empty.",
  'const apiKey = process.env.SERVICE_API_KEY_2; const token = "<your-token-here>";',
  "commit 3f2504e04f8911d39a0c0305e82c3301a1b2c3d4 of version 1.2.3-beta.4",
  "tokenizer=gpt2tokenizer99 monkey: banana42banana42",
  'password = "***" and "max_tokens": 4096, secret: undefined',
  'if (!valid) return { password: "Your password must have at least 8 letters and a sign" };',
  "PASS: renders2pages, tests_passed: all4of4 and --password-stdin --token ./file-4-tokens",
  'const [password, setPassword] = useState(""); const CACHE_KEY = "linux-node-modules-v2";',
  '<a href="/login">login</a> {"author": "robin2024vale", "auth": "required"} docker run -u 1000:1000',
  `task-${key(long).slice(1)} and https://example.com:8080/a@b`,
  "amqp://guest@first:5672,guest@second:5672",
  "amqp://guest@first:5672,guest@second:5672,guest@third:5672,guest@fourth:5672",
  `eyJ${long.slice(0, 7)}.eyJ${long}.${long}`,
  "-----BEGIN PRIVATE KEY-----\nno end",
])("ordinary text stays as it is: %s", (text) => expect(masked(text)).toBe(text));

test.each([
  [`\\n${key(long)}`, "an escaped line break before it"],
  [`%3D${key(long)}`, "an escape of an address before it"],
  [`\\u001b[31m${key(long)}`, "a colour before it"],
  [`--${key(long)}`, "the sign of a deleted line before it"],
  ["password=abcd", "four letters of a password"],
  [`Authorization: Basic ${long}`, "the name of a scheme before it"],
  [`mysql --password ${long}`, "a blank before it"],
  [`os.environ["API_KEY"] = "${long}"`, "a bracket before it"],
  [`SECRET_KEY='dj$(&{1${long}'`, "signs inside of it"],
  [`"password": "two words, ${long}"`, "blanks inside of it"],
  [`Set-Cookie: sid=${long}; Path=/`, "a cookie around it"],
  [`https://hooks.slack.com/services/T1/B2/${long}`, "an address before it"],
  [Buffer.from(`密码：${long}`).toString(), "a Chinese word before it"],
  [`{\\"client_secret\\":\\"${long}\\"}`, "an escaped object around it"],
  [`{"auth": "${long}=="}`, "the login of a registry around it"],
  [`Authorization: token ${long}`, "another scheme before it"],
  [`curl -u admin:${long} https://example.com`, "a user's name before it"],
  [`machine example.com login robin\\n  password ${long}`, "a login on the line before it"],
  [`OPENAI_KEY=${long}`, "a name in capitals before it"],
  [`<password>${long}</password>`, "an element around it"],
  [["SG", long, long].join("."), "the name of the key before it"],
  [`https://example.com/api/webhooks/123456/${long}`, "the address of a hook before it"],
  [`amqp://robin@example.com:${long},1@first:5672`, "an e-mail address before it"],
  [`smtp://robin@example.com:2024,${long}@mail.example.com`, "what looks like a port before it"],
  [`rabbit://robin:${long}@first:5672,robin:${long}@[::1]:5672,robin:${long}@third/`, "other logins around it"],
  [`amqp://guest@first:5672,guest@second:5672,robin:${long}@third`, "logins without a password before it"],
])("%j is masked with %s", (text) => {
  const result = masked(text);
  expect(result).toContain("****");
  expect(result).not.toContain(long.slice(4));
});

const hex = "0123456789abcdef0123456789abcdef";
/** Put together here, so that nobody finds one in this repository. */
const joined = (...parts: string[]) => parts.join("");
test.each(
  "xai- gsk_ r8_ pplx- fw_ dp.pt. sbp_ tskey- vcp_ cfut_ sntrys_ figd_ ATATT3 PMAK- glsa_ 1//0 github_pat_ sk_live_ AIza hvs."
    .split(" ")
    .map((beginning) => [joined("with ", beginning, long, long), long]),
)("logs and sessions both know %s", (text, secret) => {
  for (const shown of [masked(text), redactConnectorSecretText(text)]) expect(shown).not.toContain(secret.slice(4));
});

test.each([
  [joined("dapi", hex), hex],
  [joined("SK", hex), hex],
  [joined("key-", hex), hex],
  [joined("M", long, ".AbCdEf.", long, "abc"), long],
  ["echo 'hunter2!' | sudo -S apt update", "hunter2"],
  ["mysql -u root -phunter2 shop", "hunter2"],
  ["docker login -u ann -p hunter2 registry.example", "hunter2"],
  ["CREATE USER ann IDENTIFIED BY 'hunter2'", "hunter2"],
  ['{ user: "ann", pass: "hunter2" }', "hunter2"],
  ["The password is hunter2.", "hunter2"],
  ["Das Passwort lautet hunter2", "hunter2"],
  ["Passwort: hunter2", "hunter2"],
  ["Contraseña: hunter2", "hunter2"],
  ["| user | password | since |\n|---|---|---|\n| ann | hunter2 | 2019 |\n| bob | swordfish | 2020 |", "hunter2"],
  [" user | password\n------+----------\n ann  | hunter2", "hunter2"],
])("neither a log nor a session keeps the secret of %j", (text, secret) => {
  const stored = JSON.stringify({ text, nested: JSON.stringify({ text }) });
  expect(() => JSON.parse(masked(stored)) as unknown).not.toThrow();
  for (const shown of [masked(text), masked(stored), redactConnectorSecretText(text)]) {
    expect(shown).not.toContain(secret);
    expect(shown).not.toContain("swordfish");
  }
});

test.each([
  "mysql -p shop, then docker login --password-stdin",
  "| password | required |\nsee the next page for what the password is for",
  "| field | type |\n|---|---|\n| password | text |\n| email | text |",
  "| token | meaning |\n|---|---|\n| background | behind everything |",
  "npm_config_registry_of_our_company and the sk-learn docs",
  "The password is wrong, and the token is missing",
])("neither a log nor a session loses anything of %j", (text) => {
  expect([masked(text), redactConnectorSecretText(text)]).toEqual([text, text]);
});

test.each(["     2→", "2\t", "> ", "# ", "key.pem:2:"])(
  "a private key is masked in lines that begin with %j",
  (begin) => {
    const armour = (word: string) => `-----${word} PRIVATE KEY-----`;
    const text = [armour("BEGIN"), long, long, armour("END")].map((line) => begin + line).join("\n");
    const stored = JSON.stringify({ text });
    // Some agents write every sign beyond ASCII as an escape.
    for (const line of [stored, JSON.stringify({ stored }), stored.replaceAll("→", "\\u2192")]) {
      expect(masked(line)).not.toContain(long.slice(4));
      expect(() => JSON.parse(masked(line)) as unknown).not.toThrow();
    }
  },
);

test.each([
  ["base64", (size: number) => Buffer.alloc(size, "QUJDREVGR0hJSktMTU5PUFFSU1RVVldYWVo")],
  ["backslashes", (size: number) => Buffer.alloc(size, "\\")],
  ["blanks after a password", (size: number) => Buffer.concat([Buffer.from("password"), Buffer.alloc(size, " ")])],
  ["begins of tokens", (size: number) => Buffer.alloc(size, "eyJ")],
  ["begins of logins", (size: number) => Buffer.alloc(size, "@a,")],
  ["backslashes below a table's head", (size: number) => Buffer.from("\n|password|\n".padEnd(size, "\\"))],
  ["begins of keys", (size: number) => Buffer.alloc(size, "-----BEGIN PRIVATE KEY-----\n")],
])("a long line of %s takes no longer than its length", async (_, make) => {
  const time = (size: number) => {
    const line = make(size);
    const times = [0, 1, 2].map(() => {
      const begun = performance.now();
      const stream = new RedactStream();
      for (let at = 0; at < size; at += 65_536) stream.push(line.subarray(at, at + 65_536));
      stream.end();
      return performance.now() - begun;
    });
    return Math.min(...times);
  };
  time(100_000);
  // On a busy computer even the best of three can be far off; a line that costs its square takes 16 times as long.
  await expect.poll(() => time(2_000_000) / (8 * time(500_000) + 50)).toBeLessThan(1);
});
