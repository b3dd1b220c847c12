import { inject, Injectable } from '@angular/core';
import { environment } from '../environment';
import { LoggerName, LogLevel, type LogMessagePayload } from '../records';
import { ShellBridge } from '../shell/shell-bridge';
import { blanked } from './blanking';

type LogType = LogMessagePayload['type'];
type LogPublisher = (type: LogType, message: string, values: unknown[]) => void;

const MOST_VALUES = 10;

/**
 * The one way to log. A line begins with its class's name. Secrets in the values are blanked; the message is written as
 * it is, so it holds ids and counts only. Logging never throws.
 */
@Injectable({ providedIn: 'root' })
export class LoggerService {
  private readonly shellBridge = inject(ShellBridge);
  private readonly config = environment.logConfig;
  private readonly publishers = this.config.logPublisherConfig
    .filter(({ isActive }) => isActive)
    .map(({ loggerName }) => (loggerName === LoggerName.console ? this.toConsole() : this.toFile()));

  debug(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Debug, 'debug', message, values);
  }

  info(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Info, 'info', message, values);
  }

  warn(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Warn, 'warn', message, values);
  }

  log(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Log, 'log', message, values);
  }

  error(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Error, 'error', message, values);
  }

  /** Goes to a file of its own. */
  performance(message: string, ...values: unknown[]): void {
    this.writeToLog(LogLevel.Performance, 'performance', message, values);
  }

  private writeToLog(level: LogLevel, type: LogType, message: string, values: unknown[]): void {
    if (level < this.config.logLevel) return;
    try {
      const prepared = values.slice(0, MOST_VALUES).map((value) => blanked(value, this.config.hideSecureData));
      for (const publish of this.publishers) publish(type, message, prepared);
    } catch (error) {
      console.trace('Error during printing log in file', error);
    }
  }

  private toConsole(): LogPublisher {
    return (type, message, values) => {
      const line = this.config.logWithDate ? `${new Date().toLocaleString()} - ${message}` : message;
      console[type === 'performance' ? 'info' : type](line, ...values);
    };
  }

  private toFile(): LogPublisher {
    return (type, message, values) =>
      this.shellBridge.bridge.send('log-message', { type, message, param: values.map((value) => JSON.stringify(value ?? null)) });
  }
}
