import { windowChannel } from "#src/utils/window-channel.ts";

export const otherWindows = windowChannel<"signed-in" | "signed-out">("morvane:auth");
