/** Records that the user began to use the application. Nothing is recorded yet. */
export const trackSessionStartOnce = (): void => {};

/** Records something that the user did with recordings. Nothing is recorded yet. */
export const trackRecordEvent = (_name: string, _properties: Record<string, unknown>): void => {};

/** Records something that the user did with apps. Nothing is recorded yet. */
export const trackSiteEvent = (_name: string, _properties: Record<string, unknown>): void => {};
