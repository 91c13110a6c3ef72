import type { Page } from "#platform/shell.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import type { ReadRequestFields } from "./device-request.ts";

/** What a page asks of a device, whatever way the request takes. */
export type PageRequest = Pick<ReadRequestFields, "method" | "headers" | "body"> & { path: string };

/** Sends another request to where the page's request went. Never fails. */
export type SendAgain = (request: ReadRequestFields & { path: string }) => Promise<LocalHttpResult>;

/** Told of every request of a page as it begins. The result takes its answer. */
export type WatchRequest = (page: Page, request: PageRequest, send: SendAgain) => (result: LocalHttpResult) => void;
