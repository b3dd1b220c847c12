export enum LogLevel {
  All,
  Debug,
  Info,
  Warn,
  Log,
  Error,
  Performance,
  Off,
}

export enum LoggerName {
  console = 'ConsoleLogger',
  file = 'FileLogger',
}

/** A line of the page's log on its way to the shell. */
export interface LogMessagePayload {
  type: 'debug' | 'info' | 'warn' | 'log' | 'error' | 'performance';
  message: string;
  /** Each value as JSON text. */
  param: string[];
}
