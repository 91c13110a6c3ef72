import { connect } from "node:net";
import { createInterface } from "node:readline";

/** From a script that runs as a Windows program to its test. */
const socket = connect(Number(process.argv[2]), "127.0.0.1");
socket.on("close", () => process.exit());

export const tell = (line: unknown): void => {
  const short = (_: string, value: unknown) => (value instanceof Uint8Array ? { length: value.length } : value);
  socket.write(`${JSON.stringify(line, short)}\n`);
};
export const onLine = (listener: (line: unknown) => void): void =>
  void createInterface({ input: socket }).on("line", (line) => listener(JSON.parse(line)));
