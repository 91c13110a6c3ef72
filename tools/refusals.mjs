// What the system refuses, as a folder that another user made or a full disk, is told in one line: whoever runs a
// command can mend it, and where in the code it happened helps nobody. Plain JavaScript, see set-up.
import { inspect } from "node:util";

process.on("uncaughtException", (error) => {
  process.stderr.write(`${error?.syscall ? error.message : inspect(error)}\n`);
  process.exit(1);
});
