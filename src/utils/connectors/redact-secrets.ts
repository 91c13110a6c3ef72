export { REDACTED, redactConnectorSecretText } from "#shared/redact-secrets.ts";
