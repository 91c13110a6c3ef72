import type { PageFacts } from "#shared/bridge/kinds.ts";
import * as tables from "#shared/bridge/tables.ts";
import type { PagePort } from "#shared/page-port.ts";
import { byteStream } from "./byte-stream.ts";
import { pageObject } from "./page-object.ts";

declare const shellPort: PagePort;

// The page may replace its `fetch` later.
const ownFetch = fetch;
const stream = byteStream((path, options) => ownFetch(new URL(path, location.origin), options));
const value = pageObject(Object.values(tables), shellPort.start as PageFacts, shellPort, stream);
Object.defineProperty(globalThis, "desktop", { value, enumerable: true });
