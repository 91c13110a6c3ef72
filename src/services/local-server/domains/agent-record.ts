import { keyText, openRecord, optional, text, type ReadBy } from "#shared/readers.ts";

/** An agent as the device lists it; other fields come as the device sends them. */
export const deviceAgent = openRecord({
  id: keyText(512),
  name: text(),
  description: optional(text()),
  avatar_url: optional(text(8192)),
  created_at: optional(text(64)),
  clone_package_id: optional(text(512)),
  clone_release_id: optional(text(512)),
  bootstrap_status: optional(text(64)),
  bootstrap_error: optional(text()),
});
export type DeviceAgent = ReadBy<typeof deviceAgent>;
