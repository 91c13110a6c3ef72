import { expect, test } from "vitest";
import { processorTime } from "#test/support/processor-time.ts";
import { sanitizeCrashText } from "./crash-text.ts";
import { redactConnectorSecretText } from "./redact-secrets.ts";

test.each([
  ["", ""],
  ["GET /a?page=2&access_token=abc&x=1#top", "GET /a?page=2&access_token=[redacted]&x=1#top"],
  ["Authorization: Bearer abc123def456", "Authorization: [redacted]"],
  ["curl -H 'Authorization: Basic opensesame' https://x", "curl -H 'Authorization: [redacted]' https://x"],
  ['{"q":"tides","apiKey":"s3\\"cret","n":1}', '{"q":"tides","apiKey":"[redacted]","n":1}'],
  ['curl -H "token: abc" https://x', 'curl -H "token: [redacted]" https://x'],
  ["login --password hunter2 --max-tokens 9 -u ann", "login --password [redacted] --max-tokens 9 -u ann"],
  ["curl -s -u 'ann:hunter2' https://x; run -u 10:10", "curl -s -u 'ann:[redacted]' https://x; run -u 10:10"],
  ["password='two words' user=ann", "password='[redacted]' user=ann"],
  ['{"password":"cut in the mid', '{"password":"[redacted]'],
  ["db_password = hunter2, next", "db_password = [redacted], next"],
  ["https://ann:hunter2@example.com/x", "https://[redacted]@example.com/x"],
  ["https://ann@example.com:hunter2@example.com/x", "https://[redacted]@example.com/x"],
  ["see eyJhbGciOiJIUzI1.eyJzdWIi.sig for it", "see [redacted] for it"],
  ["密码是多少？我忘了，明天再说。密码：a1b2，谢谢", "密码是多少？我忘了，明天再说。密码：[redacted]，谢谢"],
  ["secret: a1 token: b2", "secret: [redacted] token: [redacted]"],
  [
    "4 tests pass: 12, auth: none, a key of 3, the password is wrong",
    "4 tests pass: 12, auth: none, a key of 3, the password is wrong",
  ],
  [
    "pin=17, spin=1000, pin: 2024.1, fields 'user', 'password', 'password2', 'address'",
    "pin=17, spin=1000, pin: 2024.1, fields 'user', 'password', 'password2', 'address'",
  ],
  [
    '<add key="RequirePassword" value="true" /><add key="PasswordHelp" value="https://a.example" />',
    '<add key="RequirePassword" value="true" /><add key="PasswordHelp" value="https://a.example" />',
  ],
  ["pin=4711&user_pin: '081512', \"PIN\": 1234.", "pin=[redacted]&user_pin: '[redacted]', \"PIN\": [redacted]."],
  ["The bearer of good news counts max_tokens: 4096", "The bearer of good news counts max_tokens: 4096"],
])("%s", (text, masked) => expect(redactConnectorSecretText(text)).toBe(masked));

const SECRET = "Zx81qWerty77Uiop55Asdf";
test.each([
  `Authorization: Basic ${SECRET}==`,
  `authorization: AWS4-HMAC-SHA256 Credential=a/b, SignedHeaders=host, Signature=${SECRET}`,
  `Proxy-Authorization: Digest username="ann", response=${SECRET}`,
  `{ authorization: 'Basic ${SECRET}' }`,
  `["authorization", "Bearer ${SECRET}"]`,
  `Cookie: lang=en; sid=${SECRET}; theme=dark`,
  `Set-Cookie: sid=${SECRET}; Path=/`,
  `X-Api-Key: ${SECRET}`,
  `"sessionId": "${SECRET}"`,
  `PGPASSWORD=${SECRET} psql`,
  `MYSQL_PWD=${SECRET} mysql`,
  `dbpassword: ${SECRET}`,
  `aws_secret_access_key = ${SECRET}`,
  `AccountName=a;AccountKey=${SECRET};EndpointSuffix=b`,
  `https://a.example/b?X-Amz-Signature=${SECRET}&x=1`,
  `https://a.example/b?sv=1&sig=${SECRET}`,
  `https://a.example/callback?code=${SECRET}`,
  `https://ann:${SECRET}@a.example/x.git`,
  `https://${SECRET}@a.example/x.git`,
  `redis://:${SECRET}@a.example:6379`,
  `ghu_${SECRET}`,
  `github_pat_${SECRET}`,
  `sk_live_${SECRET}`,
  `AIza${SECRET}`,
  `ya29.${SECRET}`,
  `SG.${SECRET}.${SECRET}`,
  `npm_${SECRET}`,
  `hf_${SECRET}`,
  `xapp-1-${SECRET}`,
  `<password>${SECRET}</password>`,
  `machine a.example login ann password ${SECRET}`,
  `sshpass -p ${SECRET} ssh ann@a.example`,
  `mysql -u ann -p${SECRET} shop`,
  `openssl rsa -passin pass:${SECRET}`,
  `tool --api-key=${SECRET}`,
  `tool --token ${SECRET}`,
  `my password is ${SECRET}`,
  `-----BEGIN OPENSSH PRIVATE KEY-----\n${SECRET}\n`,
  `client_secret=${SECRET}&grant_type=x`,
  `DB_PASS=${SECRET}`,
  `{"user":"ann","pass":"${SECRET}"}`,
  `Ocp-Apim-Subscription-Key: ${SECRET}`,
  `ENCRYPTION_KEY=${SECRET}`,
  `https://hooks.slack.com/services/T0000/B0000/${SECRET}`,
  `https://a.example/api/webhooks/123456789012345678/${SECRET}`,
  `https://a.example/bot123456789:${SECRET}AAAAAAAAAAAAA/getMe`,
  `dckr_pat_${SECRET}`,
  `hvs.${SECRET}`,
  `1//0${SECRET}`,
  `tool --key ${SECRET}`,
  `docker login -u ann -p ${SECRET}`,
  `CREATE USER ann IDENTIFIED BY '${SECRET}'`,
  `'password' => '${SECRET}'`,
  `password := "${SECRET}"`,
  `token ${SECRET}`,
  `the password for the wifi is ${SECRET}`,
  `Passwort: ${SECRET}`,
  `密码：${SECRET}`,
  `config.set('password', '${SECRET}')`,
  `["db_password", "${SECRET}"]`,
  `<add key="Smtp.Password" value="${SECRET}" />`,
  `<add key="SmtpPassword:Main" value="${SECRET}" />`,
])("no log, report or screen repeats the secret of %s", (text) => {
  for (const shown of [redactConnectorSecretText(text), sanitizeCrashText(text)]) expect(shown).not.toContain(SECRET);
});

test.each([
  ["backslashes", "\n|password|\n".padEnd(300_000, "\\")],
  ["lines that almost end its head", `\n|password|\n${"-".repeat(3990)}x`.repeat(250)],
])("a table with %s takes no time", (_, text) => {
  expect(processorTime(() => redactConnectorSecretText(text))).toBeLessThan(1500);
});

test("a long text without any secret takes no time", () => {
  const text = `${"a".repeat(200_000)}${" -".repeat(100_000)}${'"'.repeat(10_000)}${" curl -u a:".repeat(9)}${" --a".repeat(50_000)}${":".repeat(50_000)}${"eyJhbGciOiJ-".repeat(30_000)}`;
  expect(processorTime(() => expect(redactConnectorSecretText(text)).toBe(text))).toBeLessThan(2000);
});
