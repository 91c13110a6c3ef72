/** Lets the device recognise a repetition, so that what makes something new never makes it twice. */
export const keyed = (idempotencyKey: string = crypto.randomUUID()) => ({
  headers: { "Idempotency-Key": idempotencyKey },
});
