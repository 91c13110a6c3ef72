// What the system refuses, as a folder that another user made or a full disk, is told in one line: whoever runs a
// command can mend it, and where in the code it happened helps nobody. Plain JavaScript, see set-up.

// Whatever else goes wrong is left to Node, which also shows the line of a file that it can't read.
process.on("uncaughtExceptionMonitor", (error) => {
  if (!error?.syscall) return;
  process.stderr.write(`${error.message}\n`);
  process.exit(1);
});
