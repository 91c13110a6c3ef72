import { type ReactNode, useState } from "react";
import { PlainButton } from "#src/components/ui/plain-button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import type { ChatConnectorAuthorization } from "#src/services/connectors/chat-link.ts";
import { chatActivationOf, startChatProviderAuthorization } from "#src/stores/chat/connectors/activation.ts";
import { useConnectorCatalogue } from "#src/stores/connectors/catalogue.ts";
import { useConnecting } from "#src/stores/connectors/connecting.ts";

type ConnectorAuthorizationLinkProps = {
  reference: ChatConnectorAuthorization;
  agentId: string;
  conversationId: string;
  children: ReactNode;
};

/** Goes on with an attempt to connect an account that the agent has begun, and switches the account on in its chat. */
export function ConnectorAuthorizationLink(props: ConnectorAuthorizationLinkProps) {
  const { reference, agentId, conversationId, children } = props;
  const { t } = useTranslation("connections");
  const provider = useConnectorCatalogue()?.data?.find(({ id }) => id === reference.provider);
  const progress = useConnecting(({ services }) => services[reference.provider]);
  const [isBegun, setBegun] = useState(false);
  const [isDone, setDone] = useState(false);
  const isRunning = progress !== undefined && progress.step !== "failed";
  const goOn = () => {
    if (!provider) return;
    setBegun(true);
    startChatProviderAuthorization(
      provider,
      { kind: "authorize", accountSelection: "current" },
      {
        resumed: reference,
        activation: chatActivationOf(agentId, conversationId),
        onPhase: (phase) => setDone(phase === "done"),
      },
    );
  };
  const status =
    isBegun && progress && t(progress.step === "failed" ? `failed.${progress.reason}` : `step.${progress.step}`);
  return (
    <>
      <PlainButton className="file-link" disabled={!provider || isRunning || isDone} onClick={goOn}>
        {children}
      </PlainButton>
      {status && (
        <span role="status" className="text-footnote text-tertiary">
          {" "}
          {status}
        </span>
      )}
    </>
  );
}
