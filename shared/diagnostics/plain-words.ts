/**
 * The words of which browsers and systems make their error messages. Whatever else stands in one may come from the user:
 * a file's name, the beginning of a letter, a key of a table. So only these ever leave the computer.
 */
const WORDS = new Set(
  `a abort aborted accepted access acquire active added additional address all already an and are argument arguments array
  as assign assignment async at attempted attempting available await be because been before boolean browser buffer busy but
  bytes call called can can't cannot changed character child circular class client cloned closed closing code color
  component conflict connect connected connection constant constructor context converting convert corrupted could couldn't
  create cross-origin current data database date deadlock decode decoding defined delete denied depth descriptor detached
  device did didn't directory disconnected disk document does doesn't duplicate dynamically element empty encoded end ended
  entry error exceeded exceeds exception execute exhausted exist exists expected expression extensible fail failed failure
  fetch fetching file find finite first found frame from full function generator get getter given global handle handler has
  header hook hooks http id illegal image import importing in index infinite initialization initialized input instance
  instead insufficient integer internal interrupted into invalid invocation is isn't iterable iterator its json key keys
  large left length limit load loaded loading local lock locked long lost many map match maximum media memory message
  method minified missing mode module more must mutation name network new no node non-object not null number object
  objects of offset on one only open opened operation option or out outside overflow own package parameter parent parse
  parsing pattern peer pending performed permission permitted pipe play port position previous private process promise
  properties property prototype provided proxy quota range react re-renders read read-only readable reading reason
  receive received recursion redefine reference refused regular rejected released remove render rendered renders request
  required reset resource response rest result resolve returned root row running same scheme script security send server
  set setter setting shared should signal size small socket space stack start started state status stopped storage store
  stream string strict structure style such super supported symbol syntax system than that the then this thread time
  timed timeout to token too transaction type undefined unable unauthorized unexpected unhandled unknown unreachable
  unsupported unterminated update url usable use used user valid value values variable version was wasn't when while window
  with within without work worker write writing wrong zero`.split(/\s+/),
);
const CODES =
  /^(?:E(?:ACCES|ADDRINUSE|AGAIN|BADF|BUSY|CONNABORTED|CONNREFUSED|CONNRESET|EXIST|HOSTUNREACH|INVAL|IO|ISDIR|MFILE|NETUNREACH|NOENT|NOSPC|NOTDIR|NOTEMPTY|NOTFOUND|PERM|PIPE|ROFS|TIMEDOUT|XDEV)|#\d{1,3})$/;
const LONGEST = 4000;
const MOST_WORDS = 60;

/** What is left of a message once everything is out that could be somebody's: "Unexpected token … is not valid JSON". */
export function plainWords(message: string): string {
  if (!message.trim()) return "";
  const kept: string[] = [];
  for (const chunk of message.slice(0, LONGEST).split(/\s+/)) {
    const word = chunk.replaceAll(/^["'`([{]+|["'`)\]},.:;!?]+$/g, "").replaceAll("’", "'");
    const isKnown = CODES.test(word) || (WORDS.has(word.toLowerCase()) && !/["'`]/.test(chunk.replace(/n['’]t\b/, "")));
    const next = isKnown ? word : "…";
    if (next !== "…" || kept.at(-1) !== "…") kept.push(next);
    if (kept.length === MOST_WORDS) break;
  }
  return kept.join(" ").trim();
}
