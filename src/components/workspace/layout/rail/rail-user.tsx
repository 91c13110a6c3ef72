import { LogOut } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "#src/i18n/index.ts";
import { AccountAvatar } from "#src/components/ui/account-avatar.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useAuthStore } from "#src/stores/auth/index.ts";
import type { UserInfo } from "#src/utils/session/index.ts";

/** What the account is called in the interface. */
export const accountName = (user: UserInfo | null): string =>
  user ? user.nickname || user.name || user.preferred_username || user.email || (user.phone_number ?? "") : "";

/** Who is signed in, and the way out. */
export function RailUser({ expanded }: { expanded: boolean }) {
  const { t } = useTranslation("auth");
  const user = useAuthStore(({ userInfo }) => userInfo);
  const name = accountName(user);
  const picture = user?.avatar_url ?? user?.avatar;
  const [missing, setMissing] = useState<string>();
  const signOut = useSignOut();
  if (!name) return <div className="h-3 shrink-0" />;
  return (
    <Dropdown
      placement="topLeft"
      className="h-14 shrink-0 items-center"
      items={[{ key: "sign-out", icon: <LogOut />, label: t("signOut.action") }]}
      onSelect={() => void signOut()}
    >
      <button
        type="button"
        aria-label={name}
        className={cn(
          "flex h-9 min-w-0 flex-1 cursor-pointer items-center gap-1.5 rounded-control transition-colors hover:bg-fill-hover",
          expanded ? "px-2" : "justify-center",
        )}
      >
        <AccountAvatar
          avatarUrl={picture === missing ? undefined : picture}
          onAvatarError={() => setMissing(picture)}
          initial={(Array.from(name)[0] ?? "").toUpperCase()}
          className="size-6 text-[11px]"
        />
        {expanded && <span className="min-w-0 flex-1 truncate text-left text-small font-medium">{name}</span>}
      </button>
    </Dropdown>
  );
}

function useSignOut() {
  const { t } = useTranslation("auth");
  const confirm = useConfirm();
  return async () => {
    const isSure = await confirm({
      title: t("signOut.title"),
      description: t("signOut.text"),
      confirmLabel: t("signOut.action"),
      cancelLabel: t("signOut.stay"),
    });
    if (!isSure) return;
    await useAuthStore
      .getState()
      .logout()
      .catch(() => notify.error(t("signOut.failed")));
  };
}
