export { type Picture, readPng } from "#platform/read-png.ts";
