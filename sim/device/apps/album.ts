import { rememberedFor } from "../remembered.ts";

/** What the device knows of the photo album; empty texts stand for the client's own. */
export const albumOf = rememberedFor("photo album", (device) => ({
  id: "photos",
  installed: true,
  installed_at: new Date(device.world.now() - 3_600_000).toISOString(),
  pinned: false,
  pinned_at: "",
  display_name: "",
  description: "",
  icon_emoji: "",
  icon_image: "",
}));
