import { FileType } from "#shared/device-files.ts";
import { snMatches } from "#shared/device-serial.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { PictureOr } from "#src/components/preview/device-picture.tsx";
import { useDeviceThumbnail } from "#src/components/workspace/chat-content/media/use-device-thumbnail.ts";
import { FileTypeIcon } from "#src/components/preview/file-type-icon.tsx";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import type { CenterTask } from "#src/stores/task-center/index.ts";
import { inferFileType } from "#src/utils/device-files/kinds.ts";
import { joinDevicePath } from "#src/utils/device-files/paths.ts";
import { isOfSeveral } from "./task-texts.ts";

const SMALL = 120;

/** Where the task's first file lies on its device, as soon as it is there. */
function pathOf({ type, status, targetPath, sourcePaths, children: [child] }: CenterTask): string | undefined {
  if (type === "task") return sourcePaths?.[0] ?? targetPath;
  if (type === "download") return targetPath;
  return status === "completed" && child ? joinDevicePath(targetPath, child.path) : undefined;
}

const isPicture = (name: string) => [FileType.Image, FileType.Video].some((type) => type === inferFileType(name));

/** Several files have the sign of what they all are. */
function kindOf(task: CenterTask, isSingle: boolean): FileType {
  if (!isOfSeveral(task)) return isSingle ? FileType.Other : FileType.Dir;
  const kinds = new Set(task.children.map(({ name }) => (name.includes("/") ? FileType.Dir : inferFileType(name))));
  const [kind = FileType.Other] = kinds;
  return kinds.size === 1 ? kind : FileType.Other;
}

/** What a task moves, at a glance: its picture, or the sign of its kind. */
export function TaskThumb({ task, isSmall = false }: { task: CenterTask; isSmall?: boolean }) {
  const client = useLocalServerClient();
  const isSingle = task.childrenTotal === 1 && !task.children[0]?.path.includes("/");
  const name = isSingle ? (task.children[0]?.name ?? task.title) : task.title;
  const isItsDevice = client !== undefined && snMatches(client.deviceSn, task.deviceSn);
  const path = isSingle && isItsDevice && isPicture(name) ? pathOf(task) : undefined;
  const address = useDeviceThumbnail(client, path, SMALL);
  return (
    <span
      className={cn(
        "grid shrink-0 place-items-center overflow-hidden",
        isSmall ? "size-7" : "size-10 rounded-control bg-fill group-aria-selected/task:bg-surface",
      )}
    >
      <PictureOr
        src={address}
        loading="lazy"
        className="size-full object-cover"
        instead={
          <FileTypeIcon
            name={isOfSeveral(task) ? "" : name}
            fileType={kindOf(task, isSingle)}
            size={isSmall ? 16 : 18}
          />
        }
      />
    </span>
  );
}
