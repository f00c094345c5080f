/** What the launch window's page is told: the configuration, of which it takes its look. */
export interface LaunchPushes {
  'Orvane:launch'(config: { appName: string; appLaunchColor: string; appProcessColor: string }): void;
}
