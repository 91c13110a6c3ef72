/** The screen that password recovery was opened from, and leads back to. */
export const AUTH_RETURN_SOURCES = { welcome: "welcome", phone: "signin-cn" } as const;
export type AuthReturnSource = (typeof AUTH_RETURN_SOURCES)[keyof typeof AUTH_RETURN_SOURCES];
