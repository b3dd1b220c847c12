import { HttpErrorResponse } from '@angular/common/http';
import { TestBed } from '@angular/core/testing';
import type { LogMessagePayload } from '../records';
import { ShellBridge } from '../shell/shell-bridge';
import { blanked } from './blanking';
import { LoggerService } from './logger.service';

it('sends no secret to the log, wherever it hides, and leaves the values as they were', () => {
  const lines: LogMessagePayload[] = [];
  const bridge = { send: (_: string, line: LogMessagePayload) => lines.push(line) };
  TestBed.configureTestingModule({ providers: [{ provide: ShellBridge, useValue: { bridge } }] });
  const circle: Record<string, unknown> = { messageId: 'm-1', msg: 'SECRET' };
  circle['self'] = circle;
  const deep = Array.from({ length: 12 }).reduce((inner) => ({ inner }), { msg: 'SECRET' });
  const values = [
    circle,
    deep,
    { quoteJson: JSON.stringify({ sourceMessageText: 'SECRET' }), contentUrls: ['SECRET'], pair: { privKey: 'SECRET' } },
    { type: 'thread', name: 'SECRET' },
    new HttpErrorResponse({ status: 403, url: 'https://files.example/a?signature=SECRET', error: { detail: 'SECRET' } }),
    new RangeError('out of range'),
  ];

  const logger = TestBed.inject(LoggerService);
  logger.debug('below the threshold');
  logger.error('Test: failed', ...values);

  expect(lines).toMatchObject([{ type: 'error', message: 'Test: failed' }]);
  const written = lines[0].param.join();
  expect(written).not.toContain('SECRET');
  for (const useful of ['m-1', '403', 'out of range']) expect(written).toContain(useful);
  expect(circle['msg']).toBe('SECRET');
});

it('blanks credentials even where texts are allowed', () => {
  expect(blanked({ accessToken: 'a', msg: 'hello' }, false)).toEqual({ accessToken: '', msg: 'hello' });
});
