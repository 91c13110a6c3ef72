import type { ReactNode } from "react";
import { cn } from "./class-names.ts";
import { Modal } from "./modal.tsx";

type ViewerOverlayProps = {
  open: boolean;
  onClose: () => void;
  ariaLabel: string;
  /** Whether a click beside the content closes. */
  maskClosable?: boolean;
  className?: string | undefined;
  children?: ReactNode;
};

/** The whole window for one thing to look at: a picture, a page, a document. */
export const ViewerOverlay = ({ maskClosable = true, className, children, ...props }: ViewerOverlayProps) => (
  <Modal
    {...props}
    appearance="legacy"
    width=""
    closable={false}
    maskClosable={maskClosable}
    overlayClassName="p-0"
    className={cn("h-full max-h-none rounded-none shadow-none", className)}
    bodyClassName="flex flex-col"
  >
    {children}
  </Modal>
);
