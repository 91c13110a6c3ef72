import { decodeQR } from "qr/decode.js";
import { readPng } from "./read-png.ts";

/** What a phone reads when it looks at the screenshot. Fails when there is no code that it can read. */
export const readQr = (screenshot: Buffer): string => decodeQR(readPng(screenshot), { timeLimit: 5000 });
