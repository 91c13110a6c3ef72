import { useEffect, useState } from "react";
import { Modal } from "#src/components/ui/modal.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { getRegion } from "#src/utils/session/index.ts";
import { agreementLanguage, type AgreementDocuments, useShownAgreement } from "./agreements.ts";

const documentsIn = {
  en: () => import("./documents/en.ts"),
  "zh-CN": () => import("./documents/zh-cn.ts"),
};

/** Shows whichever agreement was opened, above everything else. */
export function AgreementViewer() {
  const kind = useShownAgreement((shown) => shown.kind);
  const language = agreementLanguage(getRegion());
  const [loaded, setLoaded] = useState<{ language: string; documents: AgreementDocuments }>();
  useEffect(() => {
    if (kind) void documentsIn[language]().then(({ documents }) => setLoaded({ language, documents }));
  }, [kind, language]);
  const text = kind && loaded?.language === language ? loaded.documents[kind] : undefined;
  return (
    <Modal open={kind !== null} onClose={() => useShownAgreement.setState({ kind: null })} title={text?.title ?? " "}>
      {text ? (
        <div lang={language} className="grid gap-3">
          {text.paragraphs.map((paragraph) => (
            <p key={paragraph}>{paragraph}</p>
          ))}
        </div>
      ) : (
        <SkeletonText />
      )}
    </Modal>
  );
}
