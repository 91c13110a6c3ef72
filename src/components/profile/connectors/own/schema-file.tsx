import { useRef } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { OpenAPIRequest } from "#src/services/connectors/custom/cloud.ts";
import { requireFittingSchema } from "#src/services/connectors/custom/paste.ts";

type Props = { disabled: boolean; onChoose: (read: () => Promise<OpenAPIRequest>) => void };

/** Takes a description of an API from a file of this computer. */
export function SchemaFile({ disabled, onChoose }: Props) {
  const { t } = useTranslation("connections");
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button variant="outline" size="sm" disabled={disabled} onClick={() => input.current?.click()}>
        {t("own.start.file")}
      </Button>
      <input
        ref={input}
        type="file"
        hidden
        accept=".json,.yaml,.yml"
        aria-label={t("own.start.file")}
        onChange={({ target }) => {
          const file = target.files?.[0];
          // The same one may be chosen again.
          target.value = "";
          if (file) onChoose(() => schemaOf(file));
        }}
      />
    </>
  );
}

async function schemaOf(file: File): Promise<OpenAPIRequest> {
  requireFittingSchema(file.size);
  return { schema_content: await file.text(), schema_filename: file.name };
}
