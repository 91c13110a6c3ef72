import { access } from "node:fs/promises";
import { filesCalls } from "#shared/bridge/files-calls.ts";
import type { Feature } from "../host.ts";

export const files: Feature = ({ serve, shell }) => {
  serve(filesCalls, {
    showItemInFolder: (path) => void shell.native.reveal(path),
    pathExists: (path) =>
      access(path).then(
        () => true,
        // What may not be looked at is there all the same.
        (error: NodeJS.ErrnoException) => error.code !== "ENOENT" && error.code !== "ENOTDIR",
      ),
  });
};
