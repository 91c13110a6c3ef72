/** Outlives the reload with which a sign-out ends, in this window alone. */
const KEY = "morvane_account_deleted";

export const rememberFarewell = (): void => sessionStorage.setItem(KEY, "1");

/** Whoever has just deleted their account hears what happens now. */
export async function followFarewell(): Promise<void> {
  if (sessionStorage.getItem(KEY) === null) return;
  const { sayFarewell } = await import("./say-farewell.ts");
  sessionStorage.removeItem(KEY);
  sayFarewell();
}
