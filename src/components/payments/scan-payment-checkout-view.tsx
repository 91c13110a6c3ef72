import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Modal } from "#src/components/ui/modal.tsx";

type ViewProps = {
  open: boolean;
  onClose: () => void;
  title: string;
  /** What is bought, in one line. */
  subtitle?: ReactNode;
  /** The amount, the code and what to do about it. Its height stays, so that nothing jumps between the steps. */
  children: ReactNode;
  /** The order and the way out of it. */
  orderDetails?: ReactNode;
  /** There is no code to show. */
  low?: boolean;
  /** Money is being taken: whoever went now would believe that it wasn't. */
  held?: boolean;
};

/** The frame of everything that is paid here. A click beside it doesn't close it. */
export const ScanPaymentCheckoutView = ({
  open,
  onClose,
  title,
  subtitle,
  children,
  orderDetails,
  low = false,
  held = false,
}: ViewProps) => (
  <Modal open={open} onClose={onClose} title={title} closable={!held} keyboard={!held} maskClosable={false}>
    {subtitle && <p className="whitespace-pre-line">{subtitle}</p>}
    <div
      className={cn(
        "mt-4 flex flex-col items-center justify-center gap-4 border-t border-line pt-5 text-center",
        low ? "min-h-75" : "min-h-[386px]",
      )}
    >
      {children}
    </div>
    <div className="mt-4 flex min-h-8 flex-wrap items-center justify-between gap-x-4 gap-y-1">{orderDetails}</div>
  </Modal>
);

export const Amount = ({ children }: { children: ReactNode }) => (
  <p className="text-display font-semibold tracking-[-0.01em] text-primary tabular-nums">{children}</p>
);

type TellProps = { children: ReactNode; text?: ReactNode; tone?: "error" };
/** What has happened or has to be done, and what else there is to say about it. */
export const Tell = ({ children, text, tone }: TellProps) => (
  <div role="status" className="grid max-w-90 gap-0.5">
    <p className={tone === "error" ? "text-small text-error" : "text-small font-medium text-primary"}>{children}</p>
    {text && <p className="text-footnote text-secondary">{text}</p>}
  </div>
);
