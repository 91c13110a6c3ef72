import { useState } from "react";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import type { UserInfo } from "#src/utils/session/index.ts";

/** What the account is called in the interface. */
export const accountName = (user: UserInfo | null): string =>
  user ? user.nickname || user.name || user.preferred_username || user.email || (user.phone_number ?? "") : "";

/** Who is signed in. */
export function RailUser({ expanded }: { expanded: boolean }) {
  const user = useAuthStore(({ userInfo }) => userInfo);
  const name = accountName(user);
  const picture = user?.avatar_url ?? user?.avatar;
  const [missing, setMissing] = useState<string>();
  if (!name) return <div className="h-3 shrink-0" />;
  return (
    <div className={cn("flex h-14 shrink-0 items-center gap-1.5", expanded ? "pl-2" : "justify-center")}>
      <AccountAvatar
        avatarUrl={picture === missing ? undefined : picture}
        onAvatarError={() => setMissing(picture)}
        initial={(Array.from(name)[0] ?? "").toUpperCase()}
        className="size-6 text-[11px]"
      />
      {expanded && <span className="min-w-0 flex-1 truncate text-small font-medium">{name}</span>}
    </div>
  );
}
