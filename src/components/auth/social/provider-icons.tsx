type IconProps = { className?: string };

const shared = { viewBox: "0 0 24 24", fill: "currentColor", "aria-hidden": true } as const;

/** Two speech bubbles with eyes. */
export const WechatIcon = ({ className }: IconProps) => (
  <svg {...shared} className={className} fillRule="evenodd">
    <path d="M9 3.5c-4.4 0-8 2.9-8 6.6 0 2.1 1.2 3.9 3 5.1l-.7 2.3 2.6-1.4c1 .3 2 .5 3.1.5h.5a6 6 0 0 1-.3-1.7c0-3.5 3.3-6.2 7.3-6.2h.4C16.2 5.7 12.9 3.5 9 3.5ZM6.3 6.9a1.1 1.1 0 1 1 0 2.2 1.1 1.1 0 0 1 0-2.2Zm5.4 0a1.1 1.1 0 1 1 0 2.2 1.1 1.1 0 0 1 0-2.2Z" />
    <path d="M23 14.9c0-3-3-5.4-6.6-5.4s-6.6 2.4-6.6 5.4 3 5.4 6.6 5.4c.8 0 1.6-.1 2.3-.3l2.1 1.2-.6-1.9c1.7-1 2.8-2.6 2.8-4.4Zm-8.8-2.6a.9.9 0 1 1 0 1.8.9.9 0 0 1 0-1.8Zm4.4 0a.9.9 0 1 1 0 1.8.9.9 0 0 1 0-1.8Z" />
  </svg>
);

export const GoogleIcon = ({ className }: IconProps) => (
  <svg {...shared} className={className}>
    <path d="M12.2 10.2v3.8h5.5c-.5 2.3-2.5 3.9-5.5 3.9a5.9 5.9 0 1 1 0-11.8c1.5 0 2.9.5 3.9 1.5l2.8-2.8A9.9 9.9 0 1 0 12.2 21.9c5.7 0 9.6-4 9.6-9.7 0-.7-.1-1.3-.2-2h-9.4Z" />
  </svg>
);
