import { cn } from "./class-names.ts";

type AccountAvatarProps = {
  avatarUrl?: string | null | undefined;
  initial: string;
  /** The caller then passes the next address, or none. */
  onAvatarError?: (() => void) | undefined;
  /** Sets the size. */
  className?: string | undefined;
};

/** The person who is signed in. */
export const AccountAvatar = ({ avatarUrl, initial, onAvatarError, className }: AccountAvatarProps) => (
  <span
    aria-hidden
    className={cn(
      "grid size-7 shrink-0 place-items-center overflow-hidden rounded-full bg-brand text-caption font-semibold text-on-brand select-none",
      className,
    )}
  >
    {avatarUrl ? (
      <img src={avatarUrl} alt="" draggable={false} className="size-full object-cover" onError={onAvatarError} />
    ) : (
      initial
    )}
  </span>
);
