// Runs before the host, as a Windows program. The browser that the host starts runs outside of this Windows, behind a socket.
const processes = require("node:child_process");
const { EventEmitter } = require("node:events");
const { syncBuiltinESMExports } = require("node:module");
const { connect, Socket } = require("node:net");

const { spawn } = processes;
processes.spawn = (program, given, options) => {
  if (program !== process.env.MORVANE_BROWSER) return spawn(program, given, options);
  const socket = connect(Number(process.env.BROWSER_PORT), "127.0.0.1");
  socket.write(`${JSON.stringify(given)}\n`);
  const child = new EventEmitter();
  socket.on("close", () => child.emit("exit", 0, null));
  return Object.assign(child, { stdio: [null, null, null, socket, socket], kill: () => socket.destroy() });
};
syncBuiltinESMExports();

// This Windows lacks the option.
Socket.prototype.setKeepAlive = function () {
  return this;
};
