/** A device that the account rents in the cloud. */
export type OwnedCloudHost = { deviceSn: string; cloudHost?: string; cloudPort?: number };

/** Nobody can rent a device in the cloud yet, so no account has one. */
export const fetchOwnedCloudHosts = (_deviceSns: readonly string[] = []): Promise<OwnedCloudHost[]> =>
  Promise.resolve([]);

export const canUseOwnedCloudHostEndpoint = (host: OwnedCloudHost): boolean => host.cloudHost !== undefined;
