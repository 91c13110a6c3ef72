import { useEffect, useState } from "react";
import { deviceNameOf } from "#src/components/workspace/layout/gate/device-name.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  type ConnectorGuideNotice,
  type ConnectorGuideRelease,
  guideNoticeForStatus,
  observeConnectorGuideStatus,
} from "#src/services/connectors/guides/release.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { ownLife } from "#src/utils/session/index.ts";

/** Tells why the agents of a device may not know yet how to use a service. */
export function GuideNotice({ release }: { release: ConnectorGuideRelease }) {
  const { t } = useTranslation("connections");
  const client = useLocalServerClient();
  const [told, setTold] = useState<{ by: typeof client; notice: ConnectorGuideNotice | undefined }>();
  useEffect(() => {
    if (!client) return undefined;
    const { isOver, end } = ownLife();
    const read = () => client.getChatConnectorCapabilitySnapshot({ agentId: "main" });
    const tell = (status: Parameters<typeof guideNoticeForStatus>[1]) =>
      setTold({ by: client, notice: guideNoticeForStatus(release, status) });
    void observeConnectorGuideStatus(release, read, tell, { aborted: isOver });
    return end;
  }, [client, release]);
  if (!client || told?.by !== client || !told.notice) return null;
  return (
    <p role="status" className="mb-4 text-footnote text-secondary">
      {t(`services.guides.${told.notice}`, { device: deviceNameOf(client.deviceSn) })}
    </p>
  );
}
