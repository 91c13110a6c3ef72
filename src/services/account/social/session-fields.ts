import { DEVICE_RESOURCE, DEVICE_SCOPE } from "#shared/cloud-protocol.ts";

export const SOCIAL_TOKEN_PATH = "/api/vorn/v1/auth/social-token";

/** What every request that can end in a sign-in says of its client. The application counts as "web", too. */
export const sessionFields = { client_platform: "web", resource: DEVICE_RESOURCE, scope: DEVICE_SCOPE };
