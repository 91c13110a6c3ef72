export type PostLoginRoute = "/onboarding/setup" | "/workspace/chat";

/** Where a signed-in user goes. Without a list of devices that is the workspace, which also works with a known one. */
export const pickPostLoginRoute = (): Promise<{ to: PostLoginRoute }> => Promise.resolve({ to: "/workspace/chat" });
