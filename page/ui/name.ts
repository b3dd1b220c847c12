import { Directive, input } from '@angular/core';
import { Tooltip } from './tooltip';

/** The name of what is a picture alone. It is read out, and shown as its tip. */
@Directive({
  selector: '[appName]',
  hostDirectives: [{ directive: Tooltip, inputs: ['appTooltip: appName'] }],
  host: { '[attr.aria-label]': 'appName()' },
})
export class Name {
  readonly appName = input.required<string>();
}
