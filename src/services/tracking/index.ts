/** Records that the user began to use the application. Nothing is recorded yet. */
export const trackSessionStartOnce = (): void => {};
