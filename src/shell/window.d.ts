/** What crosses the borders of modules that load separately. */
interface Window {
  /** The first boot of the UI root; the start-up waits for it. */
  __quilbaBootReady?: Promise<void>;
  /** Back of the page that is open. */
  quilbaBack?: () => Promise<void>;
  /** True when it closed, or asked to close, a dialog. */
  quilbaDismissDialog?: () => boolean;
  /** True when it closed the on-screen keyboard. */
  quilbaDismissKeyboard?: () => boolean;
  /** True while there is a call. */
  quilbaCallInProgress?: () => boolean;
  /** False while the page counts as offline. */
  __quilbaServerReachable?: boolean;
  /** True when the native shell has said that it has no network. */
  __quilbaNativeOffline?: boolean;
  /** The bridge of the Android shell; absent in a browser. */
  QuilbaDevice?: QuilbaDevice;
}

/** Any operation may be missing in an older shell, and may throw: that counts as no answer. */
interface QuilbaDevice {
  /** True while the phone has no network. */
  isOffline?(): unknown;
  /** Tells the shell that the server answers again. */
  networkRestored?(): unknown;
  /** The event "quilba-network-check" follows, with this id and a result. */
  requestNetworkCheck?(requestId: string): unknown;
  /** Drops the stored right to renew the push subscription. */
  revokePushRefresh?(): unknown;
  /** Exactly true when the shell can read the code out of an SMS. */
  smsCodeAvailable?(): unknown;
  /** Exactly true when it listens; the event "quilba-sms-code" follows. */
  startSmsCode?(attempt: string): unknown;
  cancelSmsCode?(attempt: string): unknown;
}
