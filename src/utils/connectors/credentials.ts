/** Tells credentials from ordinary settings, so that none travels through a conversation. */
const SECRET_WORDS =
  "secret|token|password|passwd|passphrase|cookie|credentials?|authorization|(?:api|access|private) ?key";
const SECRET_KEY = new RegExp(`(?:^| )(?:${SECRET_WORDS})(?: |$)`, "i");

const CREDENTIALS = [
  /\b(?:Bearer|Basic)\s+[\w+/=.~-]{8,}/i,
  /\beyJ[\w-]{8,}\.[\w-]+/,
  /\b(?:sk|pk|rk|ghp|gho|ghs|glpat|xox[abprs]|AKIA)[-_]?[A-Za-z\d_-]{16,}/,
  /-----BEGIN [A-Z ]*PRIVATE KEY/,
  /:\/\/[^\s/:@]{0,200}:[^\s/@]{1,200}@/,
  // The value has a digit, so that a sentence about a token isn't taken for one.
  /(?:secret|token|password|passwd|api[_-]?key)["']?\s{0,8}[:=]\s{0,8}["']?(?=[^\s\d]{0,64}\d)[\w+/=.~-]{8,}/i,
];

/** Whether a variable of this name would hold a credential: "apiKey" and "db_password", not "tokenizer". */
export const credentialLikeKey = (key: string): boolean =>
  SECRET_KEY.test(key.replace(/([a-z\d])(?=[A-Z])/g, "$1 ").replace(/[^A-Za-z\d]+/g, " "));

export const templateVariableContainsCredential = (value: string): boolean =>
  CREDENTIALS.some((credential) => credential.test(value));
