import { useRouter } from "@tanstack/react-router";

type Search = Record<string, unknown>;
type Asked = {
  types?: readonly string[];
  networkCIDR?: string | undefined;
  adapters?: readonly string[];
};

/** Opens the settings where things at home are set up. Closing them leads back to the chat that asked. */
export function useHardwareSetUp(agentId: string, sessionId: string | null) {
  const router = useRouter();
  return ({ types = [], networkCIDR, adapters = [] }: Asked): void => {
    const conversation = sessionId === null ? "" : `?conversationId=${encodeURIComponent(sessionId)}`;
    void router.navigate({
      to: ".",
      search: (current: Search): Search => ({
        ...current,
        settings: "connectors",
        connectorSource: "hardware_setup",
        connectorReturnTo: `/workspace/chat/${encodeURIComponent(agentId)}${conversation}`,
        ...(types.length > 0 && { hardwareDiscovery: "v2", hardwareRequestedTypes: types.join(",") }),
        hardwareSetupAgentId: agentId,
        ...(sessionId !== null && { hardwareSetupSessionId: sessionId }),
        ...(networkCIDR && { hardwareNetworkCIDR: networkCIDR }),
        ...(adapters.length > 0 && { protocolRequestedAdapters: adapters.join(",") }),
        connectorSetup: "v2",
      }),
    });
  };
}
