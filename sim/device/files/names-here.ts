/** What Windows takes in no name, or drops at its end. With a colon a file would even vanish behind another one. */
const REFUSED = /[<>:"|?*]|[. ]$/g;
/** These letters have no meaning of their own. Other systems that keep their files on Windows use them, too. */
const STAND_INS = 0xf000;
const isWindows = process.platform === "win32";

/** A name of the device as this computer's disk can keep it. */
export const nameHere = (name: string): string =>
  isWindows && name !== "."
    ? name.replace(REFUSED, (letter) => String.fromCharCode(STAND_INS + letter.charCodeAt(0)))
    : name;

/** The name that the device knows. */
export const nameThere = (name: string): string =>
  isWindows
    ? name.replace(/[\uf020-\uf07f]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) - STAND_INS))
    : name;
