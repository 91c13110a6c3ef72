/** Emoji and some scripts are put together with letters that have no look of their own, and there they are in their place. */
const JOINED = String.raw`\p{RGI_Emoji}|[\p{M}\p{Script=Arabic}][\u200c\u200d]|\p{Script=Han}[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]`;
/** Whatever has no look, and marks that turn the direction of what follows. Line breaks and usual blanks are known. */
const UNSEEN = String.raw`(?:(?![\n\r])[\p{Cc}\p{Cf}\p{Co}\p{Default_Ignorable_Code_Point}\u2800])+`;
const PARTS = new RegExp(`(${JOINED})|(${UNSEEN})`, "v");
/** To look for emoji takes its time, and most texts have nothing unseen. */
const MAY_HIDE = new RegExp(UNSEEN, "v");

function signOf(unseen: string): string {
  if (unseen === "\t") return "⇥";
  const letters = Array.from(unseen);
  const code = letters[0]!.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");
  return `U+${code}${letters.length > 1 ? ` … ×${letters.length}` : ""}`;
}

/** Words that somebody else chose, as they are: in a direction of their own, and with signs for what nobody would see. */
export const ForeignText = ({ children }: { children: string }) => (
  <bdi>
    {(MAY_HIDE.test(children) ? children.split(PARTS) : [children]).map((part, at) =>
      part && at % 3 === 2 ? (
        <span key={at} className="mx-px rounded-chip px-1 text-tertiary ring-1 ring-line-strong ring-inset">
          {signOf(part)}
        </span>
      ) : (
        part
      ),
    )}
  </bdi>
);
