% Cyan;Magenta;Yellow;Black;L;a;b
1;2;3;4;50;0;0
