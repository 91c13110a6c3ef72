import type { ReactNode } from "react";
import { SentenceButton } from "#src/components/ui/sentence-button.tsx";
import { type AgreementKind, useOpenAgreement } from "./agreements.ts";

/** The name of an agreement inside running text. */
export function AgreementInlineLink({ kind, children }: { kind: AgreementKind; children?: ReactNode }) {
  const open = useOpenAgreement();
  return <SentenceButton onPress={() => open(kind)}>{children}</SentenceButton>;
}
