/** The operating system as the shell reports it. */
export enum PlatformName {
  win32 = 'win32',
  linux = 'linux',
  darwin = 'darwin',
}

/** The operating system as the back end names it. */
export enum DeviceType {
  windows = 'windows',
  linux = 'linux',
  mac = 'mac',
}
