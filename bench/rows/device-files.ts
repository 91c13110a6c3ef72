import { nasFileItem } from "#shared/device-files.ts";
import { list } from "#shared/readers.ts";
import { type Row, timeOf } from "../row.ts";

const files = Array.from({ length: 10_000 }, (_, at) => ({
  filename: `photo-${at}.jpg`,
  path: `/volume1/data/holidays/photo-${at}.jpg`,
  is_dir: false,
  size: at * 1000,
  file_type: 1,
  created_at: 1_790_000_000,
  updated_at: 1_790_000_000 + at,
  mtime: 1_790_000_000 + at,
  uni_key: `key-${at}`,
}));

export default {
  name: "Reading a folder of 10,000 files",
  unit: "ms",
  goal: { value: 10 },
  rounds: 15,
  prepare: () => ({ ours: () => timeOf(() => list(nasFileItem)(files)) }),
} satisfies Row;
