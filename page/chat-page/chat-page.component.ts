import { ChangeDetectionStrategy, Component } from '@angular/core';

@Component({ selector: 'app-velmora', changeDetection: ChangeDetectionStrategy.OnPush, template: 'Velmora' })
export class ChatPageComponent {}
