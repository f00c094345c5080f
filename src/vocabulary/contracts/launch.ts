/** Pushed to the launch window's page: the configuration, from which the page takes its name and colours. */
export interface LaunchPushes {
  'Orvane:launch'(config: { appName: string; appLaunchColor: string; appProcessColor: string }): void;
}
