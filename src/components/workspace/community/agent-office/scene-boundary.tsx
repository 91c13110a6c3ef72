import { Component, type ReactNode } from "react";

interface AgentOfficeErrorBoundaryProps {
  children: ReactNode;
  onError: (error: Error) => void;
  fallback?: ReactNode;
}
/** What goes wrong in the picture stays there: the agents can be reached all the same. */
export class AgentOfficeErrorBoundary extends Component<AgentOfficeErrorBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  static getDerivedStateFromError() {
    return { hasFailed: true };
  }
  override componentDidCatch(error: Error) {
    this.props.onError(error);
  }
  override render() {
    if (!this.state.hasFailed) return this.props.children;
    if (this.props.fallback !== undefined) return this.props.fallback;
    return <div role="alert" aria-label="agent-office-error-fallback" className="min-h-115" />;
  }
}
