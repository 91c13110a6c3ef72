export function install(folder: string): Promise<boolean>;
