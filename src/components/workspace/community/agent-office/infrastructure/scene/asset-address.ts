import { list, record, text } from "#shared/readers.ts";
import { publicAsset } from "#src/utils/public-asset.ts";

const readList = record({ assets: list(record({ path: text(400), sha256: text(64) })) });

async function findVersions(): Promise<ReadonlyMap<string, string>> {
  const answer = await fetch(publicAsset("office-assets.json"));
  const { assets = [] } = readList(await answer.json()) ?? {};
  return new Map(assets.map(({ path, sha256 }) => [path, sha256.slice(0, 8)]));
}
let versions: ReturnType<typeof findVersions> | undefined;

/** With the version of its content in it, so that the browser keeps the file for as long as it is the same. */
export async function officeAssetAddress(path: string): Promise<string> {
  versions ??= findVersions();
  const version = await versions.then(
    (known) => known.get(path),
    () => void (versions = undefined),
  );
  return version ? `${publicAsset(path)}?v=${version}` : publicAsset(path);
}
