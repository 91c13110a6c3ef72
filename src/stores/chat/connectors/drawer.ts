import { create } from "zustand";

/** Any part of a page may ask for the connectors of the chat; whoever stands beside that chat shows them. */
type OpenConnectorsRequest = { focusProviderId?: string };

/** What was asked for last, whether nobody has shown it yet, and whether the keyboard is still to get there. */
type LastRequest = OpenConnectorsRequest & { isWaiting: boolean; takesFocus?: boolean };
export const useConnectorsRequest = create<LastRequest>(() => ({ isWaiting: false }));

export const requestOpenChatConnectorsDrawer = (request: OpenConnectorsRequest = {}): void =>
  useConnectorsRequest.setState({ ...request, isWaiting: true, takesFocus: true }, true);

export const answerConnectorsRequest = (): void => useConnectorsRequest.setState({ isWaiting: false });

/** The service that was asked for has the focus, or is searched for. */
export const forgetConnectorsFocus = (): void =>
  useConnectorsRequest.setState(({ isWaiting }) => ({ isWaiting }), true);
