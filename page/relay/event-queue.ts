import { Injectable } from '@angular/core';
import { KeyedQueue } from './keyed-queue';

/**
 * The order of events, by the group, team or conversation that they are about. What is written there comes after the events before
 * it. They themselves wait for no message: one that has to wait takes along what counted when it came.
 */
@Injectable({ providedIn: 'root' })
export class EventQueue extends KeyedQueue {}
