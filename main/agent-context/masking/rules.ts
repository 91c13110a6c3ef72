import { KEYS_OF_PARTS, SERVICE_KEYS } from "#shared/known-secrets.ts";
import {
  assignment,
  chinesePassword,
  column,
  cookie,
  element,
  environmentKey,
  FROM_ELSEWHERE,
  given,
  login,
  option,
} from "./named-secrets.ts";
import { nothing, type Rule } from "./rule.ts";
import { jwt, pemPrivateKey, providerKeys } from "./shaped-keys.ts";

/** "https://name:password@host", and each further login of "amqp://name:password@first:5672,name:password@second". */
const inAddress: Rule = {
  pattern: /(?::\/\/|@[^\s/@,"'\\<>]{1,255},)([^\s/:"'\\<>]{0,128}):([^\s/@"'\\<>]{3,256})(?=@)/g,
  hint: "@",
  find: (match) => {
    const [whole, name = "", value = ""] = match;
    const end = match.index + whole.length;
    // "amqp://guest@first:5672,guest@second". A name can be an e-mail address, so only the same one tells a port.
    const isPort = /^([^@]*)@[^:]*:\d+,\1$/.test(`${name}:${value}`);
    return isPort || FROM_ELSEWHERE.test(value) || /^[*{]/.test(value)
      ? nothing
      : { spans: [[end - value.length, end]] };
  },
};

/** Where nothing else says that it is a secret. */
const bearer: Rule = {
  pattern: /[Bb](?:earer|asic)[ ]{1,4}([\w~+/.-]{16,4096}={0,2})/g,
  find: (match) => {
    const [whole, value = ""] = match;
    const end = match.index + whole.length;
    return /\d/.test(value) ? { spans: [[end - value.length, end]] } : nothing;
  },
};

/** Addresses that let everybody in who knows them, and keys of several parts: the last part is the secret. */
const lastPart: Rule = {
  pattern:
    /(?:hooks\.slack\.com\/services\/\w{1,32}\/\w{1,32}\/|\/api\/webhooks\/\d{1,32}\/|(?<=\d{8}):AA|SG\.[\w-]{16,64}\.|(?<=[?&]|u0026)sig=)([\w%-]{20,128})/g,
  find: (match) => {
    const end = match.index + match[0].length;
    return { spans: [[end - (match[1] ?? "").length, end]] };
  },
};

const keysOfParts: Rule = {
  pattern: new RegExp(KEYS_OF_PARTS),
  hint: ".",
  find: ({ index, 0: key }) => ({ spans: [[index, index + key.length]] }),
};

/** Change `RULES_VERSION` with any change here or in the table of known secrets: what was masked by other rules is never sent. */
export const RULES: readonly Rule[] = [
  pemPrivateKey(),
  jwt(),
  providerKeys(SERVICE_KEYS),
  keysOfParts,
  bearer,
  inAddress,
  lastPart,
  cookie,
  option,
  login,
  element,
  environmentKey,
  chinesePassword,
  column,
  ...given,
  assignment,
];
