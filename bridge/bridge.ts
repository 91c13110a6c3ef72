import type { PageFacts } from "#shared/bridge/kinds.ts";
import * as tables from "#shared/bridge/tables.ts";
import type { PagePort } from "#shared/page-port.ts";
import { byteStream } from "./byte-stream.ts";
import { pageObject } from "./page-object.ts";

declare const shellPort: PagePort;

const value = pageObject(Object.values(tables), shellPort.start as PageFacts, shellPort, byteStream(shellPort));
Object.defineProperty(globalThis, "desktop", { value, enumerable: true });
