/** Known answers of the signed request protocol. Client and simulated cloud must both reproduce every value. */
export const SIGNING_VECTORS = {
  clientPrivateKeyHex: "11".repeat(32),
  serverPrivateKeyHex: "22".repeat(32),
  saltHex: "33".repeat(32),
  clientPublicKey: "BAIX5hfwtkQ5KCePlpmeaaI6TywVK99tbN9m5bgCgtTtGUp968uXcS0t2jyoWqh2Wlb0X8dYWZZS8ol8ZTBuV5Q",
  serverPublicKey: "BNZak5d8qj0bCBhS_1ennkZfFmBXcwS66tUF3TpIWJzzUBheiVNy32Ih6joTdVfkc_3bZ1XwW9UHw8Uz_OnJEoU",
  /** The x-coordinate of the shared point. */
  sharedSecretHex: "ccfc261f58193c98ca4ad4a53bbac6f0ee29bc4d48438090446908622ca79af6",
  signingKeyHex: "94f5e7aa5730d51101575bd0d63eab4d397a68b91bbaae2a188549625e744d06",
  timestamp: 1798600000,
  nonce: "00112233445566778899aabbccddeeff",
  requests: [
    {
      method: "GET",
      path: "/api/vorn/v1/devices",
      query: [["type", "vornnas"]],
      canonicalQuery: "type=vornnas",
      body: "",
      signature: "v1:pgRqaZ8bmdZDgNTzkTQ5CtiiQLE5w53ev4Eje9qzQAw",
    },
    {
      method: "POST",
      path: "/api/vorn/v1/auth/refresh",
      query: [],
      canonicalQuery: "",
      body: '{"refresh_token":"r1"}',
      signature: "v1:_abqKInRsDpb0DJ2KXz9gTiHxU_F9gCqgegJwj65P8w",
    },
    {
      method: "GET",
      path: "/api/vorn/v1/me",
      query: [
        ["b", "2"],
        ["a", "3"],
        ["a", "1 ü"],
      ],
      canonicalQuery: "a=1+%C3%BC&a=3&b=2",
      body: "",
      signature: "v1:7Um8xaiwLVyZtd2LtPXQmdmD7bOwzE2PbL8VCXworbE",
    },
  ],
} as const;
