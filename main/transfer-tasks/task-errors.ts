/** What a task's error is called, and the text that says it where nobody translates the code. */
export type TaskError = { code?: string; message?: string };
export type Direction = "upload" | "download";

const sidecarErrors: Record<string, readonly [code: string, message: string]> = {
  SOURCE_CHANGED: ["FILE_SOURCE_CHANGED", "文件在上传过程中被修改，请重试"],
  NETWORK_ERROR: ["NETWORK_ERROR", "网络连接异常"],
  UNAUTHORIZED: ["UNAUTHORIZED", "登录状态已过期，请重试"],
  NO_SESSION: ["NO_SESSION", "设备连接会话缺失，请重新连接后继续"],
  // The code is the one of a full device; the text names the disk that is meant.
  DISK_FULL: ["DEVICE_SPACE_NOT_ENOUGH", "本地磁盘空间不足"],
  TARGET_PERM: ["FILE_PERMISSION_DENIED", "本地目录没有写入权限"],
};
const sourceLost = {
  upload: ["FILE_SOURCE_LOST", "本机源文件已被移动或删除"],
  download: ["FILE_SOURCE_LOST", "文件或目录不存在"],
} as const;

type Row = readonly [codes: readonly number[], code: string, message: string];
const notAllowed = [60_010, 60_016, 60_017, 60_018, 62_013];
const deviceErrors: readonly Row[] = [
  [notAllowed, "FILE_PERMISSION_DENIED", "没有文件访问权限"],
  [[62_001], "FILE_OPERATION_NOT_PERMITTED", "操作不被允许"],
  [[62_022], "FILE_INVALID_NAME", "文件名包含非法字符"],
  [[62_027], "FILE_TOO_LARGE", "文件过大"],
  [[62_028, 62_122], "DEVICE_SPACE_NOT_ENOUGH", "空间不足"],
  [[62_030], "FILE_READ_ONLY_FS", "只读文件系统"],
  [[62_036], "FILE_NAME_TOO_LONG", "文件名过长"],
  [[64_000], "FILE_PARAM_ERROR", "上传参数错误"],
  [[64_003], "FILE_PATH_NOT_ALLOW", "目标路径不可用"],
];
const ofDirection: Record<Direction, readonly Row[]> = {
  upload: [
    [[60_004], "FILE_TARGET_DIR_MISSING", "设备上的目标文件夹不存在"],
    [[60_001, 62_002], "FILE_TARGET_LOST", "设备上的文件或目录不存在"],
  ],
  download: [[[60_001, 60_004, 62_002], "FILE_SOURCE_LOST", "文件或目录不存在"]],
};

/** An error of the device's interface. What the device says itself goes before our text, save for uploads' targets. */
export function mapLocalServerCode(code: number, message: string, direction: Direction): TaskError {
  if (code === 97_005) return { code: "MEETING_AUDIO_TOO_LONG", message: "录音超过 4 小时，无法上传" };
  const fits = ([codes]: Row) => codes.includes(code);
  const own = ofDirection[direction].find(fits);
  if (own) return { code: own[1], message: direction === "upload" ? own[2] : message || own[2] };
  const known = deviceErrors.find(fits);
  return { code: known?.[1] ?? `LOCAL_SERVER_${code}`, message: message || (known?.[2] ?? `code=${code}`) };
}

/** An error as the sidecar reports it: a status, a code of the device, or a word of its own. */
export function mapSidecarError(error: string, direction: Direction): TaskError {
  if (!error) return {};
  if (/^\d{3}$/.test(error)) return { code: `HTTP_${error}`, message: `服务响应异常 (HTTP ${error})` };
  if (/^\d+$/.test(error)) return mapLocalServerCode(Number(error), "", direction);
  const known = error === "SOURCE_NOT_FOUND" ? sourceLost[direction] : sidecarErrors[error];
  return known ? { code: known[0], message: known[1] } : { code: error };
}

/** A refusal of something that a page asked for. The page knows it by its code. */
export class Refusal extends Error {
  readonly code: string;
  constructor(code: string, detail: string) {
    super(`${code}: ${detail}`);
    this.code = code;
  }
}

export class RetryNotAppliedError extends Refusal {
  constructor(detail = "the sidecar left the task unchanged") {
    super("RETRY_NOT_APPLIED", detail);
  }
}

export class TransferEngineUnavailableError extends Refusal {
  constructor(cause?: unknown) {
    super("TRANSFER_ENGINE_UNAVAILABLE", cause instanceof Error ? cause.message : "no transfer process took it");
  }
}
