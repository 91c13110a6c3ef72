import type { ReactNode } from "react";
import { type AgreementKind, useOpenAgreement } from "./agreements.ts";

/** The name of an agreement inside running text. */
export function AgreementInlineLink({ kind, children }: { kind: AgreementKind; children?: ReactNode }) {
  const open = useOpenAgreement();
  return (
    <button
      type="button"
      className="cursor-pointer text-primary underline decoration-line-strong underline-offset-3 hover:decoration-current"
      onClick={(event) => {
        // Inside a label it must not tick the box as well.
        event.preventDefault();
        open(kind);
      }}
    >
      {children}
    </button>
  );
}
