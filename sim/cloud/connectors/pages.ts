import { cloudApiEnvelope, type Envelope } from "../envelopes.ts";

/** A part of a list, with the way to the next one. */
export class Page {
  readonly data: unknown;
  readonly pagination: object;

  constructor(data: unknown, pagination: object) {
    this.data = data;
    this.pagination = pagination;
  }
}
export const withPages: Envelope = {
  ...cloudApiEnvelope,
  success: (answer) =>
    answer instanceof Page
      ? { code: 0, message: "", data: answer.data, meta: { pagination: answer.pagination } }
      : cloudApiEnvelope.success(answer),
};
