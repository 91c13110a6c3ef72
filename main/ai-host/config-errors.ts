/** Why another program's settings are left as they are. */
export class UnreadableConfigError extends Error {}
/** Somebody else has an entry of our name there. */
export class ForeignEntryError extends Error {
  readonly command: string | null;
  constructor(command: string | null) {
    super("an entry of this name belongs to somebody else");
    this.command = command;
  }
}
/** Our entry was written in another form, which can't be changed line by line. */
export class ReshapedEntryError extends Error {}
export class DanglingSymlinkError extends Error {
  readonly link: string;
  constructor(link: string) {
    super("the settings are a link that leads nowhere");
    this.link = link;
  }
}
/** Another program has written to the file since it was read. */
export class ConcurrentWriteError extends Error {}
